/** What a markdown text is turned into: a flat list of blocks, each with its inline content. Renderers read only this. */
export interface MobileMarkdownDocument {
  /** The text that the line indexes and offsets below refer to. */
  source: string
  blocks: MobileMarkdownBlock[]
  ranges: MobileMarkdownRange[]
  checkpoints: MobileMarkdownCheckpoint[]
  incremental: boolean
  reusedBlockCount: number
  parsedSourceUtf16Length: number
  reusedInlineUtf16Length: number
}

export interface MobileMarkdownRange {
  startLine: number
  endLineExclusive: number
}

/** The start of a line at which a parse can begin without knowing the lines before it. */
export interface MobileMarkdownCheckpoint {
  charOffset: number
  lineIndex: number
  blockCount: number
}

interface BlockBase {
  /** Unique within a document, and the same for an unchanged block while the text grows. */
  key: string
  srcLine?: number
}

export interface MobileMarkdownParagraph extends BlockBase {
  type: 'paragraph'
  inlines: MobileMarkdownInline[]
  textRunContinuation?: boolean
}

export interface MobileMarkdownHeading extends BlockBase {
  type: 'heading'
  /** 1 is the largest. */
  level: number
  inlines: MobileMarkdownInline[]
  textRunContinuation?: boolean
}

export interface MobileMarkdownQuote extends BlockBase {
  type: 'blockquote'
  inlines: MobileMarkdownInline[]
}

export interface MobileMarkdownListItem extends BlockBase {
  type: 'list_item'
  ordered: boolean
  /** As written: "1." or "-". */
  marker: string
  /** How many items it stands within; absent for none. */
  depth?: number
  /** Only on task items. */
  checked?: boolean
  inlines: MobileMarkdownInline[]
  textRunContinuation?: boolean
}

export interface MobileMarkdownCode extends BlockBase {
  type: 'code'
  language?: string
  text: string
}

export interface MobileMarkdownDiagram extends BlockBase {
  type: 'mermaid'
  text: string
}

export interface MobileMarkdownMath extends BlockBase {
  type: 'math'
  text: string
}

export type MobileMarkdownCell = MobileMarkdownInline[]

export interface MobileMarkdownTable extends BlockBase {
  type: 'table'
  header: MobileMarkdownCell[]
  rows: { cells: MobileMarkdownCell[] }[]
}

export type MobileMarkdownBlock =
  | MobileMarkdownParagraph
  | MobileMarkdownHeading
  | MobileMarkdownQuote
  | MobileMarkdownListItem
  | MobileMarkdownCode
  | MobileMarkdownDiagram
  | MobileMarkdownMath
  | MobileMarkdownTable

export type MobileMarkdownMark = 'strong' | 'emphasis' | 'strikethrough'

interface InlineBase {
  /** Outermost first. Ask with `mobileMarkdownInlineHasMark`: the type can be a mark too. */
  marks?: MobileMarkdownMark[]
}

export interface MobileMarkdownTextInline extends InlineBase {
  type: 'text' | 'code' | 'math' | MobileMarkdownMark
  text: string
}

export interface MobileMarkdownLink extends InlineBase {
  type: 'link'
  text: string
  url: string
  managedMediaKind?: 'video'
  /** True for a file path found in running text. */
  bare?: boolean
}

export interface MobileMarkdownImage extends InlineBase {
  type: 'image'
  alt: string
  url: string
  width?: number
  height?: number
}

export type MobileMarkdownInline = MobileMarkdownTextInline | MobileMarkdownLink | MobileMarkdownImage

export interface MobileMarkdownParseOptions {
  /** The earlier document of the same growing text. */
  previous?: MobileMarkdownDocument
  sourceIsNormalized?: boolean
  /** Where the text starts within the whole source. */
  lineOffset?: number
  blockIndexOffset?: number
  charOffset?: number
  /** Blocks carry `srcLine`, which then matches the caller's lines. */
  preserveLineCount?: boolean
}

export const mobileMarkdownInlineHasMark = (inline: MobileMarkdownInline, mark: MobileMarkdownMark): boolean =>
  inline.type === mark || inline.marks?.includes(mark) === true
