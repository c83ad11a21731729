/*
 * Turns a diagram's source, colours and options into one HTML string with its own program. In the
 * page, the loader runs the drawing code, which waits until the root is in view, tries the source,
 * then the repaired source, and ends with plain text if neither draws. A function on `window`
 * paints the drawn SVG onto a canvas and posts it as a PNG; the preview and the requests of the
 * app both go through it. The current zoom lives in a data attribute of the root.
 */
import { lightColors } from '@/theme/palettes'
import { escapeHtml, scriptString } from './escape-html'
import { buildMermaidLoaderJs } from './mermaid-loader'
import { repairMermaidSource } from './mermaid-repair'
import { CLOSED_PAGE_POLICY, pageColor } from './page-colors'

/**
 * The colours are raw input: one that is missing or fails `pageColor` gives way to the light
 * palette.
 */
export interface MermaidPageOptions {
  surfaceChip?: string
  textPrimary?: string
  textSecondary?: string
  textTertiary?: string
  dark?: boolean
  /** Shows the source only when no diagram comes of it. */
  deferSource?: boolean
  /** Can be enlarged: by two fingers, and by a `DiagramRequest`. */
  zoomable?: boolean
  /** Hands over a picture as soon as the diagram is drawn. */
  preview?: boolean
}

/** What the app may ask of a page that can be enlarged. */
export type DiagramRequest = { zoom: number | 'fit' } | { exportId: string }

/** Larger pictures fail in some browsers. */
const MAX_PICTURE_PIXELS = 16_000_000
/**
 * Used by the style sheet and by the fitting zoom alike, and the two must agree: a window 400 wide
 * leaves 376 for the diagram.
 */
const PADDING = 12
/**
 * Limits zooming by a factor; 'fit' may go beyond it for a tiny diagram.
 */
const MAX_SCALE = 5
/**
 * Lower limit of zooming by a factor, unless the fitted scale is smaller still: a diagram that
 * fits at 0.2 can shrink to 0.2.
 */
const MIN_SCALE = 0.5
/**
 * Pixels per unit of the drawing in an exported picture, lowered where `MAX_PICTURE_PIXELS` would
 * be exceeded.
 */
const PICTURE_SCALE = 3

/**
 * This text goes inside the page's function, because it uses `root` from there. A factor
 * multiplies the current scale, which starts at 1: scale 2 and factor 3 want 6 and get 5. With
 * 'fit' the product is not a number, but it is not used then. A request without a zoom is taken as
 * an export.
 */
const ANSWER_REQUESTS = `
  function zoom(factor) {
    var drawing = root.querySelector('svg')
    if (!drawing) return
    var box = drawing.viewBox.baseVal
    var fitted = Math.min((innerWidth - ${2 * PADDING}) / box.width, (innerHeight - ${2 * PADDING}) / box.height)
    var wanted = (Number(root.dataset.previewScale) || 1) * factor
    var scale = factor === 'fit' ? fitted : Math.min(${MAX_SCALE}, Math.max(wanted, Math.min(fitted, ${MIN_SCALE})))
    root.dataset.previewScale = scale
    drawing.style.width = box.width * scale + 'px'
    drawing.style.height = box.height * scale + 'px'
  }
  if (window.hostPage) window.hostPage.onmessage = function (text) {
    var request = JSON.parse(text)
    if (request.zoom) zoom(request.zoom)
    else window.__zephynMermaidExportPng(request.exportId, ${PICTURE_SCALE})
  }`

/** The page of one diagram. */
export function buildMermaidWebViewHtml(source: string, options: MermaidPageOptions = {}): string {
  // The checked value serves three places: the style rules, the theme of the diagram and the
  // canvas behind an exported picture.
  const surface = pageColor(options.surfaceChip, lightColors.surfaceChip)
  const text = pageColor(options.textPrimary, lightColors.textPrimary)
  const secondary = pageColor(options.textSecondary, lightColors.textSecondary)
  const line = pageColor(options.textTertiary, lightColors.textTertiary)
  // The settings travel to the page as JSON, so a function or an undefined value would be lost on
  // the way. With error rendering suppressed, a failed drawing rejects without leaving Mermaid's
  // own error picture in the page, and the next attempt can follow.
  const settings = {
    startOnLoad: false,
    // The source comes from agents and other people: no links, scripts or HTML out of it.
    securityLevel: 'strict',
    suppressErrorRendering: true,
    htmlLabels: false,
    flowchart: { useMaxWidth: false, htmlLabels: false },
    theme: 'base',
    themeVariables: {
      darkMode: options.dark === true,
      background: surface,
      primaryColor: surface,
      primaryTextColor: text,
      primaryBorderColor: line,
      lineColor: secondary,
      textColor: text,
    },
  }
  // For the loader this code is finished as soon as the observer is set up, so a later failure to
  // draw never reaches its `failCode`. That is why the chain ends in its own `showSource`. The
  // repaired source is tried only after the original was rejected.
  const draw = `
    mermaid.initialize(JSON.parse(${scriptString(JSON.stringify(settings))}))
    whenSeen(function () {
      mermaid.render('diagram', source)
        .catch(function () { return mermaid.render('repaired-diagram', repaired) })
        .then(function (drawn) {
          root.innerHTML = drawn.svg
          ${options.preview ? `window.__zephynMermaidExportPng('inline-preview', 2)` : ''}
        })
        .catch(showSource)
    })`
  // The loader stands last in the script, after `source`, `repaired` and the export function are
  // assigned, because the drawing code uses them. The export works on a copy with explicit width
  // and height and no inline style, so zooming does not change the picture. Its factor keeps the
  // area in bounds: 8000 by 4000 at scale 3 is lowered to about 0.707, which gives 5657 by 2829
  // pixels.
  return `<!doctype html><html><head><meta charset="utf-8">${CLOSED_PAGE_POLICY}
<meta name="viewport" content="width=device-width, initial-scale=1, ${options.zoomable ? 'maximum-scale=8' : 'maximum-scale=1'}">
<style>
html, body { margin: 0; height: 100%; background: ${surface}; color: ${text}; font-family: -apple-system, BlinkMacSystemFont, "Segoe UI", sans-serif }
body { overflow: ${options.zoomable ? 'auto' : 'hidden'} }
#root { box-sizing: border-box; min-height: 100%; padding: ${PADDING}px; display: flex }
/* Margins centre it: alignment would push the beginning of a large diagram out of reach. */
#root svg { flex: none; margin: auto; ${options.zoomable ? '' : `max-width: 100%; max-height: calc(100vh - ${2 * PADDING}px);`} height: auto }
pre { align-self: flex-start; width: 100%; margin: 0; white-space: pre-wrap; overflow-wrap: anywhere; font: 13px/1.45 ui-monospace, Menlo, Consolas, monospace; color: ${secondary} }
</style></head><body><div id="root">${options.deferSource ? '' : `<pre>${escapeHtml(source)}</pre>`}</div><script>
(function () {
  var root = document.getElementById('root')
  var source = ${scriptString(source)}
  var repaired = ${scriptString(repairMermaidSource(source))}
  // Out of sight, browsers measure no text in a frame, and no diagram comes of it.
  function whenSeen(work) {
    new IntersectionObserver(function (entries, observer) {
      if (!entries.some(function (entry) { return entry.isIntersecting })) return
      observer.disconnect()
      work()
    }).observe(root)
  }
  function showSource() {
    var text = document.createElement('pre')
    text.textContent = source
    root.replaceChildren(text)
  }
  function post(id, result) {
    if (window.hostPage) window.hostPage.post(JSON.stringify(Object.assign({ type: 'mermaid-export', id: id }, result)))
  }
  window.__zephynMermaidExportPng = function (id, scale) {
    function fail(error) { post(id, { ok: false, error: String((error && error.message) || error) }) }
    try {
      var drawing = root.querySelector('svg')
      if (!drawing) return fail('no diagram')
      var box = drawing.viewBox.baseVal
      var width = (box && box.width) || drawing.getBoundingClientRect().width
      var height = (box && box.height) || drawing.getBoundingClientRect().height
      var factor = Math.min(scale, Math.sqrt(${MAX_PICTURE_PIXELS} / (width * height)))
      var copy = drawing.cloneNode(true)
      copy.setAttribute('width', width)
      copy.setAttribute('height', height)
      copy.removeAttribute('style')
      var image = new Image()
      image.onerror = function () { fail('the picture cannot be drawn') }
      image.onload = function () {
        try {
          var canvas = document.createElement('canvas')
          canvas.width = Math.ceil(width * factor)
          canvas.height = Math.ceil(height * factor)
          var context = canvas.getContext('2d')
          context.fillStyle = ${scriptString(surface)}
          context.fillRect(0, 0, canvas.width, canvas.height)
          context.drawImage(image, 0, 0, canvas.width, canvas.height)
          post(id, { ok: true, base64: canvas.toDataURL('image/png').split(',')[1] })
        } catch (error) { fail(error) }
      }
      image.src = 'data:image/svg+xml;charset=utf-8,' + encodeURIComponent(new XMLSerializer().serializeToString(copy))
    } catch (error) { fail(error) }
  }
  ${options.zoomable ? ANSWER_REQUESTS : ''}
  ${buildMermaidLoaderJs(draw, 'showSource()')}
})()
</script></body></html>`
}
