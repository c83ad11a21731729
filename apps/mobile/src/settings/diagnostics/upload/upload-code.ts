/** Without those that are taken for one another. */
const SYMBOLS = '23456789ABCDEFGHJKMNPQRSTVWXYZ'
const LENGTH = 8
const MAX_DRAWS = 32
const BYTES_A_DRAW = 16
/** A byte above this would make the first symbols likelier than the last. */
const BOUND = 256 - (256 % SYMBOLS.length)

/** Short enough to be read out to support; null when the source of chance fails. */
export function drawUploadCode(region: string, randomBytes: (count: number) => Uint8Array): string | null {
  let code = ''
  for (let draw = 0; draw < MAX_DRAWS && code.length < LENGTH; draw++)
    for (const byte of randomBytes(BYTES_A_DRAW))
      if (byte < BOUND && code.length < LENGTH) code += SYMBOLS[byte % SYMBOLS.length]
  return code.length < LENGTH ? null : `${region.toUpperCase()}-${code.slice(0, 4)}-${code.slice(4)}`
}
