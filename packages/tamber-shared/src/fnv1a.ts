const START = 2_166_136_261

/** FNV-1a over the 16-bit units of a text: quick, and the same on every device. `start` goes on from another text. */
export function fnv1a(text: string, start = START): number {
  let hash = start
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16_777_619)
  return hash >>> 0
}
