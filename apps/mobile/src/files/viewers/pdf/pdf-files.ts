/*
 * Answers the web page's requests by file name: the HTML shell and the scripts come as text, and
 * the library's extra files come as base64 from a module loaded only when one is asked for. A name
 * found in neither gives null.
 */
import type { PageFile } from '@/ui/page-of-files/page-of-files'
import { PDFJS_SCRIPT, PDFJS_WORKER } from '../libraries/pdfjs.generated'
import { PDF_PAGE } from './page/pdf.page.generated'

/**
 * The page list relies on these rules: `#pages` is positioned, so `offsetTop` of a page counts
 * from it, and the 8px margin equals its gap. The canvas is stretched over its box whatever its
 * pixel count, and the transparent spans on top carry selection and search marks.
 */
const STYLES = `
html,body{margin:0;height:100%;background:var(--ground)}
#pages{position:absolute;inset:0;overflow:auto;overscroll-behavior:contain}
.page{position:relative;margin:8px auto;background:#fff;box-shadow:0 0 0 1px #0002}
.page canvas{position:absolute;inset:0;width:100%;height:100%}
.textLayer{position:absolute;inset:0;overflow:clip;line-height:1;text-size-adjust:none;-webkit-text-size-adjust:none;--min-font-size:1;--text-scale-factor:calc(var(--total-scale-factor)*var(--min-font-size))}
.textLayer span,.textLayer br{color:transparent;position:absolute;white-space:pre;cursor:text;transform-origin:0 0}
.textLayer>:not(.markedContent),.textLayer .markedContent span:not(.markedContent){--font-height:0;--scale-x:1;--rotate:0deg;font-size:calc(var(--text-scale-factor)*var(--font-height));transform:rotate(var(--rotate)) scaleX(var(--scale-x))}
.textLayer .markedContent{display:contents}
.textLayer ::selection{background:#2879be55}
.found{background:#e5b56799}`

/**
 * The library has to run before the viewer script, which uses it as a global.
 */
const markup = (ground: string) => `<!doctype html><html><head><meta charset="utf-8">
<style>:root{--ground:${ground}}${STYLES}</style></head><body><div id="pages"></div>
<script src="pdf.js"></script><script src="viewer.js"></script></body></html>`

/** What the page that draws documents is made of, beside the document itself. */
export async function pdfPageFile(path: string, ground: string): Promise<PageFile | null> {
  const texts: Record<string, string> = {
    'index.html': markup(ground),
    'pdf.js': PDFJS_SCRIPT,
    'pdf.worker.js': PDFJS_WORKER,
    'viewer.js': PDF_PAGE,
  }
  const text = texts[path]
  if (text !== undefined) return { text }
  // Most documents bring all that they need.
  const { PDFJS_FILES } = await import('../libraries/pdfjs-files.generated')
  // The own-property check keeps names such as `constructor` from matching something inherited.
  const base64 = Object.hasOwn(PDFJS_FILES, path) ? PDFJS_FILES[path] : undefined
  return base64 === undefined ? null : { base64 }
}
