/**
 * Mends a diagram source line by line. Slash comments are turned into `%%` in any kind of diagram,
 * while titles, labels and arrows change only in flowcharts. The label and arrow steps cut the
 * line at its double quotes and leave quoted text alone, so a label quoted by one step is
 * protected from the next.
 */
const MERMAID_REPAIR_MAX_SOURCE_LENGTH = 100_000
/**
 * One longer line leaves the whole source as it is.
 */
const MERMAID_REPAIR_MAX_LINE_LENGTH = 2_000

const ARROWS = '→⟶➔➜⇒⟹'
const ARROW = new RegExp(`[${ARROWS}]`, 'g')
const NEEDS_QUOTES = new RegExp(`[:;=&#<>(){}[\\]\\\\/${ARROWS}]`)
/** A label that starts with one of these draws another shape. */
const SHAPE = /^[({[/\\]/
/**
 * The lookbehind lets a match begin only at the start of an id, not in the middle of one.
 */
const ID = '(?<![A-Za-z0-9_-])([A-Za-z0-9_-]+)'
const LABELS: [RegExp, string, string][] = [
  [new RegExp(`${ID}\\[([^[\\]"|]*)\\]`, 'g'), '[', ']'],
  [new RegExp(`${ID}\\(([^()"|]*)\\)`, 'g'), '(', ')'],
  [new RegExp(`${ID}\\{([^{}"|]*)\\}`, 'g'), '{', '}'],
]

/** Rewrites what agents often write and the diagram parser rejects. For sources that failed as they are. */
export function repairMermaidSource(source: string): string {
  if (source.length > MERMAID_REPAIR_MAX_SOURCE_LENGTH) return source
  const lines = source.split('\n')
  if (lines.some((line) => line.length > MERMAID_REPAIR_MAX_LINE_LENGTH)) return source
  const repairs = isFlowchart(lines)
  return lines
    .map((line) => {
      if (/^\s*\/\//.test(line)) return line.replace('//', '%%')
      const text = line.trim()
      return repairs && text && !text.startsWith('%%') ? repairFlowchartLine(line) : line
    })
    .join('\n')
}

function isFlowchart(lines: readonly string[]): boolean {
  // Front matter counts only when it opens the first line. Left unclosed, it gives -1, the `---`
  // itself becomes the first line looked at, and the source is no flowchart.
  const frontMatterEnd =
    lines[0]?.trim() === '---' ? lines.findIndex((line, at) => at > 0 && line.trim() === '---') : -1
  const first = lines.slice(frontMatterEnd + 1).find((line) => line.trim() && !line.trim().startsWith('%%'))
  return /^\s*(?:flowchart|graph)(?!\w)/.test(first ?? '')
}

/**
 * Parts with an even index lie outside quotes: `A["x"] → B` splits into `A[`, `x` and `] → B`.
 * After an unclosed quote the rest counts as quoted.
 */
const outsideQuotes = (line: string, change: (part: string) => string): string =>
  line
    .split('"')
    .map((part, index) => (index % 2 === 0 ? change(part) : part))
    .join('"')

function repairFlowchartLine(line: string): string {
  // Without the blank the title of a subgraph reads as the label of a node.
  let repaired = line.replace(/^(\s*subgraph\s+[A-Za-z0-9_-]+)\[/, '$1 [')
  repaired = outsideQuotes(repaired, (part) =>
    part.replace(/\|([^|]*)\|/g, (whole, label: string) => (label.trim() ? `|"${label.trim()}"|` : whole)),
  )
  // Square brackets come first: `A[f(a=b)]` becomes `A["f(a=b)"]`, and the round pass then no
  // longer sees `f(a=b)` as a node.
  for (const [pattern, open, close] of LABELS) {
    repaired = outsideQuotes(repaired, (part) =>
      part.replace(pattern, (whole, id: string, label: string) =>
        !SHAPE.test(label) && NEEDS_QUOTES.test(label) ? `${id}${open}"${label}"${close}` : whole,
      ),
    )
  }
  // Comes after the quoting, so an arrow that belongs to a label is kept as text.
  return outsideQuotes(repaired, (part) => part.replace(ARROW, '-->'))
}
