/*
 * Writes small PDF files by hand. Six fixed objects come first, then a page and its content stream
 * in turn, then a table with the byte offset of each object. With a password, createLock derives a
 * key, encrypts the content streams and supplies the dictionary that the trailer names.
 */
import { createHash } from 'node:crypto'

const CHINESE = /[^\u0020-\u007e]/

export interface PdfOptions {
  /** Needed to open the document. */
  password?: string
}

/** A document with one short text on each page. Chinese is written with a font that the reader must bring. */
export function pdf(pages: readonly string[], { password }: PdfOptions = {}): Buffer {
  const lock = password === undefined ? null : createLock(password)
  // Beyond printable ASCII a line becomes big-endian hex, 春 as 6625; otherwise brackets and
  // backslashes are escaped, as they would end or change the string.
  const text = (line: string) =>
    CHINESE.test(line)
      ? `/F2 22 Tf <${Buffer.from(line, 'utf16le').swap16().toString('hex')}> Tj`
      : `/F1 22 Tf (${line.replace(/[\\()]/g, '\\$&')}) Tj`
  // An object's number is its index plus 1, and references are written out, so the order is fixed.
  // The first page is object 7 with content 8, the second 9 and 10.
  const objects: (string | Buffer)[] = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, at) => `${7 + at * 2} 0 R`).join(' ')}] >>`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    '<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UCS2-H /DescendantFonts [5 0 R] >>',
    '<< /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 2 >> /DW 1000 /FontDescriptor 6 0 R >>',
    '<< /Type /FontDescriptor /FontName /STSong-Light /Flags 6 /FontBBox [-25 -254 1000 880] /ItalicAngle 0 /Ascent 880 /Descent -120 /CapHeight 880 /StemV 93 >>',
  ]
  for (const [at, page] of pages.entries()) {
    // Only the first move counts from the page's corner; later ones count from the line before,
    // which puts the third line at 720 - 64 = 656.
    const lines = page.split('\n').map((line, row) => `${row === 0 ? '72 720 Td' : '0 -32 Td'} ${text(line)}`)
    const plain = Buffer.from(`BT ${lines.join(' ')} ET`)
    // The number must be that of the stream's own object, because a reader derives the key from
    // it.
    const stream = lock ? lock.encrypt(plain, 8 + at * 2) : plain
    const resources = '/Resources << /Font << /F1 3 0 R /F2 4 0 R >> >>'
    objects.push(
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] ${resources} /Contents ${8 + at * 2} 0 R >>`,
      Buffer.concat([Buffer.from(`<< /Length ${stream.length} >>\nstream\n`), stream, Buffer.from('\nendstream')]),
    )
  }
  // Coming last, it shifts no page number, and its own number equals objects.length, which the
  // trailer uses.
  if (lock) objects.push(lock.dictionary)

  const parts: Buffer[] = [Buffer.from('%PDF-1.4\n')]
  const places: number[] = []
  let length = parts[0]?.length ?? 0
  const add = (part: Buffer) => {
    parts.push(part)
    length += part.length
  }
  for (const [at, body] of objects.entries()) {
    places.push(length)
    add(Buffer.concat([Buffer.from(`${at + 1} 0 obj\n`), Buffer.from(body as string), Buffer.from('\nendobj\n')]))
  }
  // Each entry must be exactly 20 bytes, the space before the line break included, since readers
  // jump to entries by number.
  const table = places.map((place) => `${String(place).padStart(10, '0')} 00000 n \n`).join('')
  const security = lock ? ` /Encrypt ${objects.length} 0 R /ID [<${lock.id}> <${lock.id}>]` : ''
  // The text is built before add counts it, so length still is the offset at which the table
  // starts.
  add(
    Buffer.from(
      `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${table}trailer\n<< /Size ${objects.length + 1} /Root 1 0 R${security} >>\nstartxref\n${length}\n%%EOF\n`,
    ),
  )
  return Buffer.concat(parts)
}

const PADDING = Buffer.from('28bf4e5e4e758a4164004e56fffa01082e2e00b6d0683e802f0ca9fe6453697a', 'hex')
const md5 = (...parts: Buffer[]) => createHash('md5').update(Buffer.concat(parts)).digest()

/**
 * Applying it twice with the same key gives the data back; the state is built anew for each call.
 */
function rc4(key: Buffer, data: Buffer): Buffer {
  const state = Uint8Array.from({ length: 256 }, (_, at) => at)
  const swap = (a: number, b: number) => {
    const kept = state[a] as number
    state[a] = state[b] as number
    state[b] = kept
  }
  for (let at = 0, other = 0; at < 256; at++) {
    other = (other + (state[at] as number) + (key[at % key.length] as number)) & 255
    swap(at, other)
  }
  let [i, j] = [0, 0]
  return Buffer.from(
    data.map((byte) => {
      i = (i + 1) & 255
      j = (j + (state[i] as number)) & 255
      swap(i, j)
      return byte ^ (state[((state[i] as number) + (state[j] as number)) & 255] as number)
    }),
  )
}

/** The oldest protection that documents have, with keys of 40 bits: every reader knows it, and it protects nothing. */
function createLock(password: string) {
  // Brings any password to 32 bytes: 'sesame' gives 6, the padding its first 26.
  const padded = Buffer.concat([Buffer.from(password, 'latin1'), PADDING]).subarray(0, 32)
  const id = Buffer.from('garden-manual-01')
  // These bytes are -4, lowest byte first, and must agree with /P in the dictionary, because the
  // key is hashed from them.
  const permissions = Buffer.from([0xfc, 0xff, 0xff, 0xff])
  const owner = rc4(md5(padded).subarray(0, 5), padded)
  const key = md5(padded, owner, permissions, id).subarray(0, 5)
  const user = rc4(key, PADDING)
  return {
    id: id.toString('hex'),
    dictionary: `<< /Filter /Standard /V 1 /R 2 /O <${owner.toString('hex')}> /U <${user.toString('hex')}> /P -4 >>`,
    // Five key bytes and five of object number and generation are hashed, so each stream gets its
    // own key; object 8 adds 08 00 00 00 00.
    encrypt: (data: Buffer, object: number) =>
      rc4(md5(key, Buffer.from([object & 255, (object >> 8) & 255, 0, 0, 0])).subarray(0, 10), data),
  }
}
