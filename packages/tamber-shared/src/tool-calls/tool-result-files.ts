/*
 * Collects the files that a tool's result text names, each address once and in the order found.
 * Fields that list files are read first, then the remaining texts of the JSON value, or the raw
 * text if it is no JSON, are scanned for addresses. That scan leaves out addresses that look like
 * part of printed source code. Every address passes through one gate that checks its form and
 * gives it a title.
 */
import { asRecord, parseJson, readFitting, readText } from '../read-record.ts'
import { FILE_URL, looksLikeQuotedSourceLiteral, quotedSourceRanges, withoutSourceComments } from './printed-source.ts'
import { parseToolResultPayload } from './tool-result-payload.ts'

export interface ToolResultFile {
  url: string
  title: string
}

/**
 * The match is exact: 64 lowercase hex digits and the ".glb" ending.
 */
export const isModelBlobUrl = (url: string): boolean => /^zephyn-media:\/\/blobs\/[0-9a-f]{64}\.glb$/.test(url)
const LISTED_FIELDS = new Set(['_zqt_model_files', 'zqt_media_produced'])

/** The path that a file address names, if it is an absolute one. */
export function absoluteToolFilePath(url: string): string | null {
  let path: string
  // With three slashes the path stands in the address itself, and the slice keeps its leading
  // slash; other forms carry it in the "path" query parameter.
  try {
    path = url.startsWith('zqt-file:///')
      ? url.slice('zqt-file://'.length)
      : (new URL(url).searchParams.get('path') ?? '')
  } catch {
    return null
  }
  // Only the sliced form needs decoding. The query parameter is already decoded, and a second pass
  // would damage a name that contains "%25".
  if (url.startsWith('zqt-file:///')) {
    try {
      path = decodeURIComponent(path)
    } catch {
      // A file may have a lone "%" in its name.
    }
  }
  // "/C:/a.glb" becomes "C:/a.glb".
  path = path.replace(/^\/(?=[A-Za-z]:[\\/])/, '')
  return /^(?:\/|[A-Za-z]:[\\/])/.test(path) ? path : null
}

/** The files that a tool names in its result: listed in their fields, or written in a text that is not code. */
export function extractPayloadToolResultFiles(text: string): ToolResultFile[] {
  // Some encoders write the slashes of an address as "\\/".
  if (!text.includes('zqt-file:') && !text.includes('.glb')) return []
  const record = parseToolResultPayload(text)
  if (record?._zqt_render_image === false) return []
  const files = new Map<string, ToolResultFile>()
  const add = (url: unknown, name?: unknown) => {
    // The first mention wins, so the field that carries names has to be read before the others, or
    // its titles would be lost.
    if (typeof url !== 'string' || files.has(url)) return
    const isFile = /^zqt-file:\/\/\S+$/.test(url)
    if (!isFile && !isModelBlobUrl(url)) return
    const path = isFile ? absoluteToolFilePath(url) : url
    if (path === null) return
    const title = readText(name)?.trim() ? (name as string) : lastPart(path) || lastPart(url)
    files.set(url, { url, title })
  }
  for (const file of readFitting(record?._zqt_model_files, asRecord)) add(file.url, file.name)
  for (const url of readFitting(record?.zqt_media_produced, readText)) add(url)
  for (const value of textsWithin(record ?? parseJson(text) ?? text))
    for (const url of reportedFileUrls(value)) add(url)
  return [...files.values()]
}

const lastPart = (path: string) => path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1)

/** The texts of a JSON value in the order in which they stand in it. */
function* textsWithin(root: unknown): Generator<string> {
  // An explicit stack instead of recursion, so deep nesting cannot exhaust the call stack. Members
  // are pushed in reverse because the last one pushed is read first.
  const open: unknown[] = [root]
  while (open.length > 0) {
    const value = open.pop()
    if (typeof value === 'string') yield value
    else if (Array.isArray(value)) for (let at = value.length - 1; at >= 0; at -= 1) open.push(value[at])
    else if (value !== null && typeof value === 'object') {
      // The listed fields were read directly, so scanning them again as prose is left out at every
      // depth.
      const fields = Object.entries(value).filter(([name]) => !LISTED_FIELDS.has(name))
      for (const [, member] of fields.reverse()) open.push(member)
    }
  }
}

/** Where an address that stands between "'" or "`" ends. */
const CLOSING: Record<string, RegExp> = {
  "'": /'[,.;:!?\]}]*(?:$|["'`]zqt-file:\/\/)/,
  '`': /`[,.;:!?\]}]*(?:$|["'`]zqt-file:\/\/)/,
}

function reportedFileUrls(text: string): string[] {
  if (!text.includes('zqt-file://')) return []
  // Positions are compared between code and text below, so this copy has to keep every character
  // at its index.
  const code = withoutSourceComments(text)
  const ranges = quotedSourceRanges(code)
  const found: string[] = []
  let previous = { end: -1, isCode: false }
  const pattern = new RegExp(FILE_URL.source, 'g')
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    const start = match.index
    const quote = text[start - 1] ?? ''
    // A quote ends the address only before closing punctuation and the end, or before another
    // address. Opened by "'", the match "it's.glb'," is cut after "it's.glb".
    const cut = Object.hasOwn(CLOSING, quote) ? match[0].search(CLOSING[quote] as RegExp) : -1
    const url = cut < 0 ? match[0] : match[0].slice(0, cut)
    const end = start + url.length
    // Resuming at the cut lets the next round find an address that the match had swallowed.
    pattern.lastIndex = end
    if (code[start] !== text[start] || ranges.some((range) => start > range.start && start < range.end)) continue
    // Between 'a', 'b' only a comma is left, so the second address takes over the verdict on the
    // first, and a list is judged as a whole. At the start, end is -1 and no quote is found there.
    const isListed =
      isQuote(text[previous.end]) && isQuote(quote) && code.slice(previous.end + 1, start - 1).trim() === ','
    const isCode = isListed ? previous.isCode : looksLikeQuotedSourceLiteral(code, start, end)
    if (!isCode) found.push(url)
    previous = { end, isCode }
  }
  return found
}

const isQuote = (char: string | undefined) => char === '"' || char === "'" || char === '`'
