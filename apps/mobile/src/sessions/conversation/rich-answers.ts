import { asRecord, parseJson, readName } from '@/lib/read-record'

const RICH_BLOCK = /^ {0,3}(`{3,}|~{3,})[ \t]*zephyn-ui[ \t]*\r?$(?:\n([\s\S]*?)(?:^ {0,3}\1|(?![\s\S])))?/gm
const MEDIA_KINDS = new Set<unknown>(['image', 'video', 'audio'])

/** An answer may hold interactive blocks; the last one may still be growing. */
export const hasRichAnswer = (text: string): boolean =>
  text.includes('zephyn-ui') && text.matchAll(RICH_BLOCK).next().done !== true

/** Addresses of the pictures, videos and sounds in these blocks. */
export function richAnswerMediaSources(text: string): ReadonlySet<string> {
  const sources = new Set<string>()
  if (!text.includes('zephyn-ui')) return sources
  for (const [, , body = ''] of text.matchAll(RICH_BLOCK)) {
    for (const line of body.split('\n')) {
      const node = asRecord(parseJson(line))
      const props = asRecord(node?.props)
      const source = MEDIA_KINDS.has(node?.kind) ? (readName(props?.src) ?? readName(props?.url)) : null
      if (source) sources.add(source)
    }
  }
  return sources
}
