import type { MobileMarkdownCode, MobileMarkdownDiagram } from './markdown-model'

export interface CodeBlockRecord {
  /** What follows the opening marker. */
  language?: string
  markerLength: number
  text: string
  /** The line of the opening marker. */
  startLine: number
}

/** Languages that agents write on the first line of a block whose marker came out too short. */
const NAMES_ON_FIRST_LINE = new Set(
  (
    'bash cmd css diff html javascript js json jsx mermaid mmd powershell ps1 python sh shell sql tsx ts typescript ' +
    'yaml yml zsh'
  ).split(' '),
)

export function buildCodeBlock(
  record: CodeBlockRecord,
  blockIndex: number,
): MobileMarkdownCode | MobileMarkdownDiagram {
  let { language, text } = record
  // Whatever else looks into the text of a growing block makes each addition cost as much as all of it.
  if (!language && record.markerLength < 3) {
    const lineEnd = text.indexOf('\n')
    const firstLine = text.slice(0, Math.max(0, lineEnd)).trim()
    if (NAMES_ON_FIRST_LINE.has(firstLine.toLowerCase())) {
      language = firstLine
      text = text.slice(lineEnd + 1)
    }
  }
  const place = `${record.startLine}:${blockIndex}`
  const name = language?.trim().toLowerCase()
  if (name === 'mermaid' || name === 'mmd') {
    return { type: 'mermaid', key: `mermaid:${place}`, text }
  }
  return { type: 'code', key: `code:${place}`, ...(language && { language }), text }
}
