/*
 * Builds PNG files in memory, without an image library. A colour function is asked once for each
 * pixel, its answers fill a raw RGB buffer, and that buffer is compressed and wrapped in the
 * chunks of the format.
 */
import { crc32, deflateSync } from 'node:zlib'

type Colour = readonly [red: number, green: number, blue: number]

/**
 * The length counts the data alone, while the checksum covers the name too.
 */
const chunk = (name: string, data: Buffer) => {
  const body = Buffer.concat([Buffer.from(name, 'latin1'), data])
  const frame = Buffer.alloc(8)
  frame.writeUInt32BE(data.length, 0)
  frame.writeUInt32BE(crc32(body), 4)
  return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)])
}

/** A picture as a PNG file, drawn point by point. */
export function png(width: number, height: number, colourAt: (x: number, y: number) => Colour): Buffer {
  // Each row starts with one extra byte, left at 0 to mark the row as unfiltered.
  const rows = Buffer.alloc(height * (1 + width * 3))
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) rows.set(colourAt(x / width, y / height), y * (1 + width * 3) + 1 + x * 3)
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  // 8 bits per channel, colour type 2 (RGB); the remaining bytes stay 0.
  header.set([8, 2], 8)
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
  return Buffer.concat([
    signature,
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ])
}

/** A leaf with its veins, in front of the morning. */
export const leaf = (width = 900, height = 600): Buffer =>
  png(width, height, (x, y) => {
    const [across, along] = [(y - 0.5) * 2, (x - 0.5) * 2]
    // Half the width is 0.55 in the middle and 0.198 where the leaf ends at 0.8.
    const half = 0.55 * (1 - along * along)
    const isLeaf = Math.abs(along) < 0.8 && Math.abs(across) < half
    if (!isLeaf) return [222 - y * 30, 236 - y * 12, 226]
    const isVein = Math.abs(across) < 0.012 || Math.abs((along * 9 + Math.abs(across) * 6) % 1) < 0.05
    return isVein ? [170, 208, 150] : [47 + along * 20, 125 + across * 30, 85]
  })
