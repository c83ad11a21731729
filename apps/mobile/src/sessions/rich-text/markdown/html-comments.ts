/** The text with its code spans and escaped "<" blanked, so that what is left of "<" opens a tag or a comment. */
function probeOf(text: string): string {
  return text
    .replace(/`[^`]*`/g, (span) => ' '.repeat(span.length))
    .replace(/(?<!\\)\\+</g, (run) => (run.length % 2 === 0 ? `${run.slice(0, -1)} ` : run))
}

const FORMATTING_TAG = /<\/?(?:br|hr|b|i|em|strong|u|s|del|ins|sub|sup|small|mark|abbr|wbr)(?=[\s/>])[^<>]*>/gi
const OTHER_TAG = /<\/?(?!img[\s/>])[A-Za-z][\w.-]*(?::[A-Za-z][\w.-]*)*(?:\s[^<>]*)?\/?>|<!(?!--)|<\?/i

/** Where the comments of one text lie, and whether its raw HTML leaves room for pictures. Looked at only when asked. */
export class HtmlContext {
  readonly startsInComment: boolean
  private readonly text: string
  private probe: string | null = null
  private spans: number[] | null = null
  private images: boolean | null = null

  constructor(text: string, startsInComment: boolean) {
    this.text = text
    this.startsInComment = startsInComment
  }

  /** Starts and ends in turn. */
  private commentSpans(): number[] {
    if (this.spans) return this.spans
    const spans: number[] = []
    this.probe ??= probeOf(this.text)
    let start = this.startsInComment ? 0 : this.probe.indexOf('<!--')
    let searchFrom = this.startsInComment ? 0 : start + 4
    while (start >= 0) {
      const close = this.probe.indexOf('-->', searchFrom)
      const end = close < 0 ? this.text.length : close + 3
      spans.push(start, close < 0 ? Number.POSITIVE_INFINITY : end)
      if (close < 0) break
      start = this.probe.indexOf('<!--', end)
      searchFrom = start + 4
    }
    this.spans = spans
    return spans
  }

  isInComment(index: number): boolean {
    if (!this.startsInComment && !this.text.includes('<!--')) return false
    const spans = this.commentSpans()
    let low = 0
    let high = spans.length
    while (low < high) {
      const middle = (low + high) >> 1
      if ((spans[middle] as number) <= index) low = middle + 1
      else high = middle
    }
    return low % 2 === 1
  }

  get endsInComment(): boolean {
    return this.isInComment(this.text.length)
  }

  /** A paragraph that is laid out by raw HTML shows no pictures. */
  get allowsImages(): boolean {
    if (this.images !== null) return this.images
    if (!this.startsInComment && !this.text.includes('<')) {
      this.images = true
      return true
    }
    const spans = this.commentSpans()
    const probe = this.probe ?? ''
    let open = ''
    let at = 0
    for (let index = 0; index < spans.length; index += 2) {
      open += `${probe.slice(at, spans[index])} `
      at = Math.min(spans[index + 1] as number, probe.length)
    }
    this.images = !OTHER_TAG.test((open + probe.slice(at)).replace(FORMATTING_TAG, ' '))
    return this.images
  }
}
