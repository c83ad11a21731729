/*
 * Turns a markdown text into one complete HTML document whose text can be selected. The body comes
 * from the fragment builder; around it go a style sheet made from the caller's colours and sizes,
 * then fixed rules for page width and formulas. When a usable target line is given, a short inline
 * script at the end of the body scrolls to the matching block. Nothing is kept between calls.
 */
import type { CodeTokenKind } from '../markdown/code-tokens'
import { buildSelectableMarkdownFragmentHtml, type SelectableFragmentOptions } from './selectable-html'

/**
 * Sizes are plain numbers that the style sheet writes out as px. That includes lineHeight: it is a
 * height such as 24, not a ratio such as 1.5, which would squash the lines to 1.5px.
 */
export interface SelectableMarkdownOptions {
  imageSources?: SelectableFragmentOptions['imageSources']
  borderColor: string
  chipColor: string
  inlineCodeColor: string
  mutedColor: string
  textColor: string
  fontSize: number
  lineHeight: number
  horizontalPadding: number
  /**
   * Plain tokens need no colour because no rule is written for them; they keep the colour they
   * inherit.
   */
  syntaxColors: Record<Exclude<CodeTokenKind, 'plain'>, string>
  /** The line of the text to begin with. */
  targetLine?: number
}

/** The style sheet of the page below. */
export function buildSelectableMarkdownCss(options: SelectableMarkdownOptions): string {
  const { borderColor, chipColor, inlineCodeColor, mutedColor, textColor, fontSize, lineHeight, horizontalPadding } =
    options
  // Code blocks use whole pixels: a fontSize of 16 gives 13.6, rounded to 14px.
  const small = `${Math.round(fontSize * 0.85)}px`
  const syntax = Object.entries(options.syntaxColors).map(([kind, color]) => `.syn-${kind}{color:${color}}`)
  // The :not(pre)>code rule keeps the inline chip look away from code blocks, whose pre already
  // has the background and padding.
  return [
    'html,body{margin:0;background:transparent;-webkit-text-size-adjust:100%}',
    `body{padding:16px ${horizontalPadding}px;color:${textColor};font:${fontSize}px/${lineHeight}px -apple-system,BlinkMacSystemFont,"Segoe UI",sans-serif;overflow-wrap:anywhere;-webkit-user-select:text;user-select:text}`,
    'p,h1,h2,h3,h4,h5,h6,blockquote,pre,table,.list-row,.zqt-math-block{margin:0 0 12px}',
    'p,blockquote,.list-text{white-space:pre-wrap}',
    'h1{font-size:1.5em;line-height:1.3}h2{font-size:1.3em;line-height:1.3}h3{font-size:1.15em}h4,h5,h6{font-size:1em}',
    `a{color:inherit}img{max-width:100%;height:auto}`,
    `blockquote{padding-left:12px;border-left:3px solid ${borderColor};color:${mutedColor}}`,
    `.list-row{display:flex;gap:8px;margin-bottom:6px}.list-marker{color:${mutedColor};flex:none}.list-text{flex:1;min-width:0}`,
    `pre{padding:12px;border-radius:12px;background:${chipColor};overflow-x:auto;font-size:${small};line-height:1.5}`,
    'pre,code{font-family:ui-monospace,Menlo,Consolas,monospace}',
    `:not(pre)>code{color:${inlineCodeColor};background:${chipColor};border-radius:4px;padding:1px 4px;font-size:.9em}`,
    `table{display:block;overflow-x:auto;border-collapse:collapse}th,td{border:1px solid ${borderColor};padding:6px 10px;text-align:left}`,
    `.zqt-image-chip,.zqt-session-chip{background:${chipColor};border-radius:999px;padding:2px 8px;font-size:.9em}`,
    ...syntax,
  ].join('\n')
}

/** A column that can be read on a wide screen, and tables that scroll aside before their words break. */
const PAGE_CSS =
  'body{box-sizing:border-box;max-width:760px;margin:0 auto}th,td{max-width:24em;overflow-wrap:break-word}'

/** A formula never breaks: one that is wider than the page scrolls aside. */
const FORMULA_CSS = `.zqt-math-block,.zqt-math-inline{overflow:auto hidden}
.zqt-math-inline{display:inline-block;max-width:100%;vertical-align:middle;white-space:nowrap}`

/** Shows the last block that starts at or before the wanted line. */
const scrollTo = (line: number) => `<script>(function(){
var found=null;document.querySelectorAll('[data-src-line]').forEach(function(block){
if(Number(block.getAttribute('data-src-line'))<=${line})found=block});
if(found)found.scrollIntoView({block:'start'})})()</script>`

/** A whole page for a markdown text. */
export function buildSelectableMarkdownHtml(markdown: string, options: SelectableMarkdownOptions): string {
  const { imageSources, targetLine } = options
  // An absent, fractional or NaN line counts as no target, so just a whole number can end up in
  // the script text.
  const hasTarget = Number.isSafeInteger(targetLine)
  const fragment = buildSelectableMarkdownFragmentHtml(markdown, {
    preserveLineCount: hasTarget,
    ...(imageSources && { imageSources }),
  })
  // Order matters twice here. The fixed rules follow the themed ones because their body margin of
  // 0 auto must override the earlier margin of 0, or the column is not centred. The script follows
  // the fragment because it runs as soon as it is parsed and finds just the blocks before it.
  return `<!doctype html><html><head><meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<style>${buildSelectableMarkdownCss(options)}
${PAGE_CSS}
${FORMULA_CSS}</style></head>
<body>${fragment}${hasTarget ? scrollTo(targetLine as number) : ''}</body></html>`
}
