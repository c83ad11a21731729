const LATEST_START = 28
const BEFORE = 20

/** A line around what was searched in it: before, the words themselves, after. */
export function contentExcerpt(lineText: string, query: string): [before: string, found: string, after: string] {
  const line = lineText.trim()
  const wanted = query.trim()
  const at = wanted ? line.toLowerCase().indexOf(wanted.toLowerCase()) : -1
  if (at < 0) return [line, '', '']
  const start = at > LATEST_START ? at - BEFORE : 0
  const end = at + wanted.length
  return [(start > 0 ? '…' : '') + line.slice(start, at), line.slice(at, end), line.slice(end)]
}
