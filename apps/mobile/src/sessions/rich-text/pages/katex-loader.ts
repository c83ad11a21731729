/*
 * Builds the script text that puts KaTeX and its styles into a page and then runs the given code,
 * or `failCode` when that fails. Both element snippets are made on first use and shared by later
 * pages.
 */
import { KATEX_SCRIPT, KATEX_STYLES, KATEX_VERSION } from '../libraries/katex.generated'
import { scriptString } from './escape-html'
import { addElementJs, loaderJs } from './library-loader'

export const MOBILE_KATEX_VERSION = KATEX_VERSION

const KATEX_LOAD_TIMEOUT_MS = 1_000

let styles: string | null = null
let script: string | null = null

/** Adds the styles of formulas to a page. */
export function katexStylesJs(): string {
  styles ??= addElementJs('style', scriptString(KATEX_STYLES))
  return styles
}

export function buildKatexLoaderJs(code: string, failCode = ''): string {
  script ??= addElementJs('script', scriptString(KATEX_SCRIPT))
  return loaderJs(
    { name: 'katex', timeoutMs: KATEX_LOAD_TIMEOUT_MS, elements: katexStylesJs() + script },
    code,
    failCode,
  )
}
