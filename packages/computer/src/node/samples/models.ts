/**
 * Builds a cube with sides of 1 as a binary glTF file in memory. Each face gets four corners and
 * two triangles; their numbers go into one buffer, which a JSON document describes by offset and
 * count. Both then follow a short header as chunks, so a change to the buffer's order needs the
 * same change in the document.
 */
const FACES = [
  [0, 0, 1],
  [0, 0, -1],
  [0, 1, 0],
  [0, -1, 0],
  [1, 0, 0],
  [-1, 0, 0],
] as const

/** A box as a binary glTF file. */
export function seedBox(): Buffer {
  const positions: number[] = []
  const normals: number[] = []
  const indices: number[] = []
  for (const [face, normal] of FACES.entries()) {
    const side = [normal[1], normal[2], normal[0]]
    const up = [normal[2], normal[0], normal[1]]
    for (const [a, b] of [
      [-1, -1],
      [1, -1],
      [1, 1],
      [-1, 1],
    ] as const) {
      // Face [0, 0, 1] with a and b at -1 gives (-0.5, -0.5, 0.5). Faces share no corners, as each
      // corner carries its face's normal.
      positions.push(...normal.map((n, at) => (n + (side[at] as number) * a + (up[at] as number) * b) / 2))
      normals.push(...normal)
    }
    const first = face * 4
    // Face 2 starts at corner 8 and gives the triangles 8, 9, 10 and 8, 10, 11.
    indices.push(first, first + 1, first + 2, first, first + 2, first + 3)
  }
  const floats = Buffer.from(new Float32Array([...positions, ...normals]).buffer)
  // Positions take 288 bytes, normals another 288, so the indices start at 576.
  const binary = Buffer.concat([floats, Buffer.from(new Uint16Array(indices).buffer)])
  const half = floats.length / 2
  const document = {
    asset: { version: '2.0' },
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0 }],
    meshes: [{ primitives: [{ attributes: { POSITION: 0, NORMAL: 1 }, indices: 2, material: 0 }] }],
    materials: [
      { doubleSided: true, pbrMetallicRoughness: { baseColorFactor: [0.18, 0.49, 0.33, 1], metallicFactor: 0 } },
    ],
    buffers: [{ byteLength: binary.length }],
    bufferViews: [
      { buffer: 0, byteOffset: 0, byteLength: half },
      { buffer: 0, byteOffset: half, byteLength: half },
      { buffer: 0, byteOffset: floats.length, byteLength: indices.length * 2 },
    ],
    accessors: [
      { bufferView: 0, componentType: 5126, count: 24, type: 'VEC3', min: [-0.5, -0.5, -0.5], max: [0.5, 0.5, 0.5] },
      { bufferView: 1, componentType: 5126, count: 24, type: 'VEC3' },
      { bufferView: 2, componentType: 5123, count: indices.length, type: 'SCALAR' },
    ],
  }
  const part = (data: Buffer, type: string, filler: number) => {
    // Chunks must end on a multiple of 4, and the length written below includes the filler: 10
    // bytes get 2 more, 648 get none.
    const padded = Buffer.concat([data, Buffer.alloc((4 - (data.length % 4)) % 4, filler)])
    const head = Buffer.alloc(8)
    head.writeUInt32LE(padded.length, 0)
    head.write(type, 4, 'latin1')
    return Buffer.concat([head, padded])
  }
  const body = Buffer.concat([part(Buffer.from(JSON.stringify(document)), 'JSON', 0x20), part(binary, 'BIN\0', 0)])
  const head = Buffer.alloc(12)
  head.write('glTF', 0)
  head.writeUInt32LE(2, 4)
  head.writeUInt32LE(12 + body.length, 8)
  return Buffer.concat([head, body])
}
