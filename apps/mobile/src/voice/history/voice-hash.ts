/** 32-bit FNV-1a over the characters' codes, as eight hexadecimal digits. */
export function voiceHash(text: string, basis = 2_166_136_261): string {
  let hash = basis
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16_777_619) >>> 0
  return hash.toString(16).padStart(8, '0')
}
