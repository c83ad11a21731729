/**
 * Gzip from base64 to text within a limit, for the event thread and for a worker. A worker's runtime has neither
 * `TextDecoder` nor the packages of this bundle, so that everything used here stands here. A worklet takes along what it
 * calls at the moment it is defined: each function must stand below those that it uses.
 */
export type GunzipResult = { ok: true; text: string } | { ok: false; limitExceeded: boolean; message: string }

/**
 * Padding is removed first and the size follows from what is left: "YQ==" leaves two characters,
 * so floor(2 × 3 / 4) = 1 byte. Y is 24 and Q is 16, which gives (24 << 2) | (16 >> 4) = 97, the
 * letter "a".
 */
function decodeBase64(text: string): Uint8Array {
  'worklet'
  const alphabet = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'
  // 255 marks the table's codes outside the alphabet. Valid values need six bits, so one
  // comparison of the four values joined by OR finds such a mark.
  const values = new Uint8Array(256).fill(255)
  for (let at = 0; at < 64; at++) values[alphabet.charCodeAt(at)] = at
  let length = text.length
  while (length > 0 && text.charCodeAt(length - 1) === 61) length--
  const bytes = new Uint8Array(Math.floor((length * 3) / 4))
  let end = 0
  // Four characters, three bytes; a last group that is shorter writes beyond the end, which leaves the array as it is.
  for (let at = 0; at < length; at += 4) {
    const a = values[text.charCodeAt(at)] as number
    const b = at + 1 < length ? (values[text.charCodeAt(at + 1)] as number) : 0
    const c = at + 2 < length ? (values[text.charCodeAt(at + 2)] as number) : 0
    const d = at + 3 < length ? (values[text.charCodeAt(at + 3)] as number) : 0
    if ((a | b | c | d) > 63) throw new Error('invalid base64')
    bytes[end++] = (a << 2) | (b >> 4)
    bytes[end++] = (b << 4) | (c >> 2)
    bytes[end++] = (c << 6) | d
  }
  return bytes
}

/**
 * Damaged sequences become U+FFFD instead of an error. The text is built in chunks, because
 * `apply` passes each unit as an argument and engines limit how many a call may have.
 */
function decodeUtf8(bytes: Uint8Array): string {
  'worklet'
  const chunkUnits = 8192
  // The chunk is checked after each character, and a character may take two units, so the last one
  // can reach beyond 8192.
  const units = new Uint16Array(chunkUnits + 2)
  const parts: string[] = []
  let used = 0
  let at = 0
  while (at < bytes.length) {
    const first = bytes[at++] as number
    let code = first
    if (first >= 0x80) {
      // Lead bytes C2..DF, E0..EF, F0..F4 take 1, 2, 3 more; the first of them excludes overlong forms and surrogates.
      const more =
        first >= 0xc2 && first <= 0xdf ? 1 : first >= 0xe0 && first <= 0xef ? 2 : first >= 0xf0 && first <= 0xf4 ? 3 : 0
      let low = first === 0xe0 ? 0xa0 : first === 0xf0 ? 0x90 : 0x80
      let high = first === 0xed ? 0x9f : first === 0xf4 ? 0x8f : 0xbf
      // The mask leaves the payload of the lead byte: 0x1f, 0x0f or 0x07 for one, two or three
      // further bytes.
      code = more === 0 ? 0xfffd : first & (0x3f >> more)
      for (let left = more; left > 0; left--) {
        const next = bytes[at] ?? 0
        // The byte that does not fit is not consumed; it is read again as a lead. E2 82 41
        // therefore gives U+FFFD and then "A". At the end of the input the 0 read in its place
        // fails here too.
        if (next < low || next > high) {
          code = 0xfffd
          break
        }
        // The narrower range applies only to the first byte after the lead.
        low = 0x80
        high = 0xbf
        code = (code << 6) | (next & 0x3f)
        at++
      }
    }
    if (code < 0x10000) units[used++] = code
    else {
      // A surrogate pair; 0xd7c0 is 0xd800 less the 0x40 that 0x10000 >> 10 adds. U+1F600 gives
      // 0xd83d and 0xde00.
      units[used++] = 0xd7c0 + (code >> 10)
      units[used++] = 0xdc00 + (code & 0x3ff)
    }
    if (used < chunkUnits && at < bytes.length) continue
    parts.push(String.fromCharCode.apply(null, units.subarray(0, used) as unknown as number[]))
    used = 0
  }
  return parts.join('')
}

/**
 * Returns the first byte after the header: ten fixed bytes, then the optional parts in the order
 * the format sets, namely extra field, name, comment and header checksum. A header that runs past
 * the input gives a start beyond the end, which `inflateGzip` refuses.
 */
function gzipContentStart(source: Uint8Array): number {
  'worklet'
  if (source[0] !== 0x1f || source[1] !== 0x8b || source[2] !== 8) throw new Error('not gzip')
  const flags = source[3] as number
  let at = 10
  // The extra field begins with its own length in two bytes, low byte first.
  if (flags & 4) at += 2 + ((source[at] ?? 0) | ((source[at + 1] ?? 0) << 8))
  // A file name and a comment, each ended by a zero.
  for (const flag of [8, 16]) {
    if (flags & flag) {
      while (source[at]) at++
      at++
    }
  }
  return flags & 2 ? at + 2 : at
}

/** From the next bits of the input to "symbol × 16 + length of its code"; 0 where no code begins so. */
function codeTable(lengths: Uint8Array): Uint16Array {
  'worklet'
  const counts = new Uint16Array(16)
  let longest = 0
  for (const length of lengths) {
    if (length > 0) counts[length] = (counts[length] as number) + 1
    if (length > longest) longest = length
  }
  const next = new Uint16Array(17)
  // The first code of each length follows from the shorter ones. Lengths 1, 2, 2 give the codes 0,
  // 10 and 11: the first code of length 2 is (0 + 1) << 1 = 2.
  for (let length = 1; length < 16; length++) next[length + 1] = ((next[length] ?? 0) + (counts[length] ?? 0)) << 1
  // Sized by the longest code in use, always a power of two, so that `length - 1` serves as a
  // mask. With no codes at all it has a single 0 entry, and reading from it fails as an invalid
  // code.
  const table = new Uint16Array(1 << longest)
  for (let symbol = 0; symbol < lengths.length; symbol++) {
    const length = lengths[symbol] as number
    if (length === 0) continue
    let code = next[length] as number
    next[length] = code + 1
    // Codes are packed from their highest bit, while `peek` delivers the first bit lowest, so the
    // code is turned round for the index.
    let reversed = 0
    for (let bit = 0; bit < length; bit++) {
      reversed = (reversed << 1) | (code & 1)
      code >>= 1
    }
    // The bits above a short code belong to whatever follows, so each combination of them gets the
    // same entry. In a table of 4, a code "0" of one bit fills places 0 and 2.
    for (let at = reversed; at < table.length; at += 1 << length) table[at] = (symbol << 4) | length
  }
  return table
}

function fixedTables(): [Uint16Array, Uint16Array] {
  'worklet'
  // The lengths that the format fixes: 8 bits for 0 to 143, 9 up to 255, 7 up to 279, and 8 again
  // for the rest.
  const literals = new Uint8Array(288).fill(8).fill(9, 144, 256).fill(7, 256, 280)
  return [codeTable(literals), codeTable(new Uint8Array(30).fill(5))]
}

function dynamicTables(
  take: (bits: number) => number,
  symbol: (table: Uint16Array) => number,
): [Uint16Array, Uint16Array] {
  'worklet'
  const literalCount = take(5) + 257
  const distanceCount = take(5) + 1
  // The lengths of the code-length codes arrive in this order, set by the format; those not sent
  // stay 0.
  const order = [16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15]
  const codeLengths = new Uint8Array(19)
  const given = take(4) + 4
  for (let at = 0; at < given; at++) codeLengths[order[at] as number] = take(3)
  const table = codeTable(codeLengths)
  // One array for both tables, because a repetition may run from the literal lengths into the
  // distance lengths.
  const lengths = new Uint8Array(literalCount + distanceCount)
  for (let at = 0; at < lengths.length; ) {
    const code = symbol(table)
    if (code < 16) lengths[at++] = code
    else {
      const repeated = code === 16 ? (lengths[at - 1] ?? 0) : 0
      // 16 repeats the previous length 3 to 6 times; 17 writes 3 to 10 zeros and 18 writes 11 to
      // 138.
      const times = code === 16 ? take(2) + 3 : code === 17 ? take(3) + 3 : take(7) + 11
      lengths.fill(repeated, at, at + times)
      at += times
    }
  }
  return [codeTable(lengths.subarray(0, literalCount)), codeTable(lengths.subarray(literalCount))]
}

function lengthOf(code: number, take: (bits: number) => number): number {
  'worklet'
  if (code > 28) throw new Error('invalid gzip length')
  if (code < 8) return code + 3
  if (code === 28) return 258
  // From 8 on, each group of four codes has one more extra bit. Code 13 has 2: (4 + 1) << 2 is 20,
  // plus 3 is 23, so it covers lengths 23 to 26.
  const extra = (code >> 2) - 1
  return ((4 + (code & 3)) << extra) + 3 + take(extra)
}

function distanceOf(code: number, take: (bits: number) => number): number {
  'worklet'
  if (code > 29) throw new Error('invalid gzip distance')
  if (code < 4) return code + 1
  // Here the groups are pairs. Code 4 has one extra bit and covers distances 5 and 6; code 29 has
  // 13 and reaches 32768.
  const extra = (code >> 1) - 1
  return ((2 + (code & 1)) << extra) + 1 + take(extra)
}

/** The content of the first member (RFC 1952), or null when it is larger than allowed. */
function inflateGzip(source: Uint8Array, maxBytes: number): Uint8Array | null {
  'worklet'
  const start = gzipContentStart(source)
  // The last eight bytes are the trailer: a checksum, then the size of the content, low byte
  // first.
  const end = source.length - 8
  if (end < start) throw new Error('truncated gzip')
  const announced = new DataView(source.buffer, source.byteOffset).getUint32(end + 4, true)
  // Decided before the output is allocated. A size equal to the limit is still allowed.
  if (announced > maxBytes) return null
  // The longest copy may write 258 bytes beyond the check of the room that is left.
  let out = new Uint8Array(announced + 258)
  let size = 0
  /** Position in bits. */
  let at = start * 8
  const lastBit = end * 8
  const peek = () => {
    // Three bytes less a shift of up to 7 leave at least 17 valid bits, enough for the longest
    // code (15) and the most extra bits (13). Past the input it reads zeros; the checks against
    // the end catch that.
    const byte = at >> 3
    return ((source[byte] ?? 0) | ((source[byte + 1] ?? 0) << 8) | ((source[byte + 2] ?? 0) << 16)) >>> (at & 7)
  }
  const take = (bits: number) => {
    const value = peek() & ((1 << bits) - 1)
    at += bits
    return value
  }
  const symbol = (table: Uint16Array) => {
    const entry = table[peek() & (table.length - 1)] as number
    if (entry === 0) throw new Error('invalid gzip code')
    at += entry & 15
    return entry >> 4
  }

  for (let isLast = false; !isLast; ) {
    isLast = take(1) === 1
    const type = take(2)
    if (type === 3) throw new Error('invalid gzip block')
    if (type === 0) {
      // A stored block starts at the next full byte with its length and the complement of that
      // length, two bytes each; the content follows these four.
      const from = ((at + 7) >> 3) + 4
      const length = (source[from - 4] ?? 0) | ((source[from - 3] ?? 0) << 8)
      if (from + length > end) throw new Error('truncated gzip')
      if (size + length > announced) throw new Error('gzip size mismatch')
      out.set(source.subarray(from, from + length), size)
      size += length
      at = (from + length) * 8
      continue
    }
    const [literals, distances] = type === 1 ? fixedTables() : dynamicTables(take, symbol)
    const mask = literals.length - 1
    for (;;) {
      // As in `symbol`, without a call for each letter.
      const byte = at >> 3
      const bits = (source[byte] as number) | ((source[byte + 1] as number) << 8) | ((source[byte + 2] as number) << 16)
      const entry = literals[(bits >>> (at & 7)) & mask] as number
      if (entry === 0) throw new Error('invalid gzip code')
      at += entry & 15
      const code = entry >> 4
      if (code < 256) {
        out[size++] = code
        // The short way for a letter within bounds; otherwise it falls through to the checks
        // below, which name the error.
        if (size <= announced && at <= lastBit) continue
      } else if (code === 256) {
        break
      } else {
        const length = lengthOf(code - 257, take)
        // The order matters: the length reads its extra bits before the distance code is read.
        const distance = distanceOf(symbol(distances), take)
        if (distance > size) throw new Error('invalid gzip distance')
        if (distance >= length) out.copyWithin(size, size - distance, size - distance + length)
        else
          for (let offset = 0; offset < length; offset++) out[size + offset] = out[size + offset - distance] as number
        size += length
      }
      if (size > announced) throw new Error('gzip size mismatch')
      if (at > lastBit) throw new Error('truncated gzip')
    }
  }
  if (size !== announced) throw new Error('gzip size mismatch')
  out = out.subarray(0, size)
  return out
}

/**
 * Failures come back as values, not as exceptions. Only an announced size above the limit sets
 * `limitExceeded`; content that outgrows its announced size is an ordinary error.
 */
export function gunzipBase64Worklet(base64: string, maxBytes: number): GunzipResult {
  'worklet'
  try {
    const bytes = inflateGzip(decodeBase64(base64), maxBytes)
    if (bytes) return { ok: true, text: decodeUtf8(bytes) }
    return { ok: false, limitExceeded: true, message: `gzip content exceeds ${maxBytes} bytes` }
  } catch (error) {
    return { ok: false, limitExceeded: false, message: String((error as Error)?.message ?? error) }
  }
}

/**
 * The throwing form: `RangeError` tells a caller that the content is too large, a plain `Error`
 * that the input is damaged.
 */
export function decodeGzipBase64TextBounded(base64: string, maxBytes: number): string {
  const result = gunzipBase64Worklet(base64, maxBytes)
  if (result.ok) return result.text
  throw result.limitExceeded ? new RangeError(result.message) : new Error(result.message)
}
