/*
 * Turns a formula, colours and possibly cached markup into one HTML string, whose inline script
 * does the rest inside the page. Each value enters in the form its place needs: colours checked by
 * `pageColor`, the source escaped as HTML for the first view and as a script string for the
 * program. Cached markup needs the KaTeX styles but not its script. Messages leave as JSON through
 * `window.hostPage`, if the page has one.
 */
import { lightColors } from '@/theme/palettes'
import { scriptString } from './escape-html'
import { buildKatexLoaderJs, katexStylesJs } from './katex-loader'
import { CLOSED_PAGE_POLICY, pageColor } from './page-colors'

export interface MathPageColors {
  background?: string
  textPrimary?: string
  textSecondary?: string
  errorColor?: string
}

/**
 * Longer markup is not handed over for reuse; the formula still shows and its height is still
 * told.
 */
const MAX_MARKUP_LENGTH = 200_000

/** The page of one formula: its source at once, then the formula, with its height told to the app each time. */
export function buildMathWebViewHtml(
  formula: string,
  colors: MathPageColors = {},
  cachedMarkup?: string | null,
  reportsMarkup = false,
): string {
  const background = pageColor(colors.background, lightColors.surface)
  const textPrimary = pageColor(colors.textPrimary, lightColors.textPrimary)
  const textSecondary = pageColor(colors.textSecondary, lightColors.textSecondary)
  // Falls back to the secondary colour that was just checked, so a missing error colour beside a
  // secondary `#666` gives `#666`.
  const errorColor = pageColor(colors.errorColor, textSecondary)
  const source = formula.trim()
  // The ampersand goes first: done last, it would turn a fresh `&lt;` into `&amp;lt;`.
  const escaped = source.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
  // With `throwOnError` off, KaTeX shows a formula it cannot parse in the error colour instead of
  // throwing, so the code still gets to `reportFinal`.
  const typeset = `katex.render(source, root, { displayMode: true, throwOnError: false, strict: 'ignore', errorColor: ${scriptString(errorColor)} })
    if (${reportsMarkup} && window.hostPage && root.innerHTML.length <= ${MAX_MARKUP_LENGTH})
      window.hostPage.post(JSON.stringify({ kind: 'math-rendered', markup: root.innerHTML }))
    reportFinal()`
  // Null and empty markup both lead to typesetting. No fail code is passed, so the source stays in
  // view when KaTeX does not load.
  const show = cachedMarkup
    ? `${katexStylesJs()} root.innerHTML = ${scriptString(cachedMarkup)}; reportFinal()`
    : buildKatexLoaderJs(typeset)
  // `report` drops changes below 3 pixels within a stage: after 40, a height of 42 is silent and
  // 43 is told. The step from 'source' to 'katex' is told even when the height is equal.
  return `<!doctype html><html><head><meta charset="utf-8">${CLOSED_PAGE_POLICY}
<meta name="viewport" content="width=device-width, initial-scale=1, maximum-scale=1">
<style>
html, body { margin: 0; padding: 0; background: ${background}; color: ${textPrimary}; font-family: -apple-system, BlinkMacSystemFont, "Segoe UI", sans-serif }
#root { box-sizing: border-box; padding: 8px 4px; overflow-x: auto; overflow-y: hidden; text-align: center }
#root .katex-display { margin: 0 }
pre { margin: 0; text-align: left; white-space: pre-wrap; word-break: break-word; font-family: ui-monospace, SFMono-Regular, Menlo, Consolas, monospace; font-size: 13px; line-height: 1.45; color: ${textSecondary} }
</style></head><body><div id="root"><pre>${escaped}</pre></div><script>
(function () {
  var root = document.getElementById('root')
  var source = ${scriptString(source)}
  var lastHeight = 0
  var lastStage = ''
  function report(stage) {
    if (!window.hostPage) return
    var height = Math.ceil(root.getBoundingClientRect().height)
    if (stage === lastStage && Math.abs(height - lastHeight) < 3) return
    lastStage = stage
    lastHeight = height
    window.hostPage.post(JSON.stringify({ kind: 'math-height', stage: stage, height: height }))
  }
  function reportFinal() {
    report('katex')
    if (document.fonts) document.fonts.ready.then(function () { report('katex') })
  }
  report('source')
  ${source ? show : ''}
})()
</script></body></html>`
}
