/*
 * Writes the two scripts of the share page. The first sets formulas and draws diagrams, waits for
 * the fonts and then raises a flag on the window. The second looks for that flag, posts a ready
 * message and answers each request by wrapping a copy of the page in an SVG, drawing that on a
 * canvas and posting the PNG as base64. Large pages are scaled down to the pixel limit: 1000 by
 * 4000 at scale 2 gets a factor of √3, about 1.73. Errors are posted with the request's id, so the
 * asking side needn't wait for its timeout.
 */
import { scriptString } from '../../rich-text/pages/escape-html'
import { TYPESET_FORMULAS_JS } from '../../rich-text/pages/typeset-formulas'

/**
 * After this long the page goes on without waiting for formulas. It must stay below the 20 seconds
 * that PageExport waits for the ready message, or the request fails before the fallback helps.
 */
const MATH_FALLBACK_MS = 13_000
const GANTT_WIDTH = 760
/**
 * Keeps a diagram at its own size instead of fitting it to the width of its container.
 */
const NATURAL = { useMaxWidth: false }

interface RichContentScript {
  dark: boolean
  includeKatex: boolean
  includeMermaid: boolean
}

/**
 * Sets formulas and draws diagrams. The page's flag tells when all stands as it shall be. The libraries are large: they
 * are loaded for those pages alone that need them.
 */
export async function buildConversationShareRichContentScript(options: RichContentScript): Promise<string> {
  const { dark, includeKatex, includeMermaid } = options
  // With nothing to load, the flag is up from the start and the page is ready at the export
  // script's first look.
  if (!includeKatex && !includeMermaid)
    return '<script>window.__zephynConversationShareRichContentReady = true</script>'
  const settings = {
    // What is drawn comes from agents and other people: no links, scripts or HTML out of it.
    ...{ startOnLoad: false, securityLevel: 'strict', theme: dark ? 'dark' : 'default', fontFamily: 'inherit' },
    flowchart: { ...NATURAL, htmlLabels: false },
    ...{ sequence: NATURAL, class: NATURAL, state: NATURAL, er: NATURAL, journey: NATURAL, pie: NATURAL },
    gantt: { ...NATURAL, useWidth: GANTT_WIDTH },
  }
  // Runs as the KaTeX loader's code; the call at its end reports that the formulas are set.
  const typeset = `${TYPESET_FORMULAS_JS}
    mathDone()`
  // The settings travel as a JSON string inside a script string, hence the parse in the page. Each
  // source is parsed before it is rendered, and a failure falls back to the repaired source where
  // there is one, under an id of its own, such as zephyn-share-mermaid-2-repaired. If that fails
  // too, the holder stays as it was. The last catch of each diagram keeps one bad source from
  // holding up the others or diagramsDone.
  const draw = `mermaid.initialize(JSON.parse(${scriptString(JSON.stringify(settings))}))
    Promise.all(diagrams.map(function (holder, at) {
      function drawn(source, id) {
        return mermaid.parse(source).then(function () { return mermaid.render(id, source) })
      }
      var id = 'zephyn-share-mermaid-' + at
      var repaired = holder.getAttribute('data-mermaid-repaired-source')
      return drawn(holder.getAttribute('data-mermaid-source'), id)
        .catch(function (error) { if (!repaired) throw error; return drawn(repaired, id + '-repaired') })
        .then(function (result) {
          var block = document.createElement('div')
          block.className = 'diagram'
          block.innerHTML = result.svg
          ;(holder.closest('pre') || holder).replaceWith(block)
        })
        .catch(function () {})
    })).then(diagramsDone)`
  // False when formulas aren't needed, which leaves both the import and its part of the script
  // out.
  const katex = includeKatex && (await import('../../rich-text/pages/katex-loader')).buildKatexLoaderJs
  const mermaid = includeMermaid && (await import('../../rich-text/pages/mermaid-loader')).buildMermaidLoaderJs
  // The flag goes up only when neither formulas nor diagrams are awaited. The call to settle at
  // the end covers a page where the queries find nothing, and isSettling keeps the fallback timer
  // and a late mathDone from finishing twice. Formulas are measured after the fonts have loaded,
  // since these change their width; one that wants 400 points in a room of 300 is zoomed to 0.75.
  return `<script>(function () {
  window.__zephynConversationShareRichContentReady = false
  var formulas = ${includeKatex ? `[].slice.call(document.querySelectorAll('[data-latex]'))` : '[]'}
  var diagrams = ${includeMermaid ? `[].slice.call(document.querySelectorAll('[data-mermaid-source]'))` : '[]'}
  var waitsForMath = formulas.length > 0
  var waitsForDiagrams = diagrams.length > 0
  var isSettling = false
  function mathDone() { clearTimeout(fallback); waitsForMath = false; settle() }
  function diagramsDone() { waitsForDiagrams = false; settle() }
  function settle() {
    if (waitsForMath || waitsForDiagrams || isSettling) return
    isSettling = true
    var fonts = document.fonts ? document.fonts.ready : Promise.resolve()
    fonts.then(function () {
      formulas.forEach(function (holder) {
        var formula = holder.querySelector('.katex')
        if (!formula) return
        var room = holder.clientWidth || (holder.parentElement ? holder.parentElement.clientWidth : 0)
        var wanted = Math.max(formula.scrollWidth, formula.getBoundingClientRect().width)
        if (room > 0 && wanted > room) formula.style.zoom = room / wanted
      })
      window.__zephynConversationShareRichContentReady = true
    })
  }
  var fallback = waitsForMath ? setTimeout(mathDone, ${MATH_FALLBACK_MS}) : 0
  ${katex ? `if (waitsForMath) { ${katex(typeset, 'mathDone()')} }` : ''}
  ${mermaid ? `if (waitsForDiagrams) { ${mermaid(`try { ${draw} } catch (error) { diagramsDone() }`, 'diagramsDone()')} }` : ''}
  settle()
})()</script>`
}

/** More than that fails on some phones. */
const MAX_PIXELS = 12_000_000
/**
 * Milliseconds between two looks at the ready flag. Twice as long, 100, passes between the SVG's
 * load and its drawing on the canvas.
 */
const LOOK_AGAIN_MS = 50

/** Makes a picture of the page when it is asked to, and says when it can. */
export const SHARE_EXPORT_SCRIPT = `<script>(function () {
  function post(message) { window.hostPage.post(JSON.stringify(message)) }
  window.__zephynConversationShareExportPng = function (id, scale) {
    function fail(error) {
      post({ type: 'conversation-share-export', id: id, ok: false, error: String((error && error.message) || error) })
    }
    try {
      var page = document.getElementById('page')
      var width = page.offsetWidth
      var height = page.offsetHeight
      var factor = Math.min(scale, Math.sqrt(${MAX_PIXELS} / (width * height)))
      var styles = [].map.call(document.querySelectorAll('style'), function (style) { return style.textContent }).join('\\n')
      var copy = document.createElement('div')
      var sheet = document.createElement('style')
      sheet.textContent = styles
      copy.appendChild(sheet)
      copy.appendChild(page.cloneNode(true))
      var drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="' + width * factor + '" height="' + height * factor +
        '" viewBox="0 0 ' + width + ' ' + height + '"><foreignObject width="100%" height="100%">' +
        new XMLSerializer().serializeToString(copy) + '</foreignObject></svg>'
      var image = new Image()
      image.onerror = function () { fail('the page cannot be drawn') }
      image.onload = function () {
        // The fonts within a picture are there a moment after the picture.
        setTimeout(function () {
          try {
            var canvas = document.createElement('canvas')
            canvas.width = Math.ceil(width * factor)
            canvas.height = Math.ceil(height * factor)
            canvas.getContext('2d').drawImage(image, 0, 0)
            post({ type: 'conversation-share-export', id: id, ok: true, base64: canvas.toDataURL('image/png').split(',')[1] })
          } catch (error) { fail(error) }
        }, ${2 * LOOK_AGAIN_MS})
      }
      image.src = 'data:image/svg+xml;charset=utf-8,' + encodeURIComponent(drawing)
    } catch (error) { fail(error) }
  }
  window.hostPage.onmessage = function (text) {
    var request = JSON.parse(text)
    window.__zephynConversationShareExportPng(request.id, request.scale)
  }
  ;(function tellWhenReady() {
    if (window.__zephynConversationShareRichContentReady) post({ type: 'conversation-share-ready' })
    else setTimeout(tellWhenReady, ${LOOK_AGAIN_MS})
  })()
})()</script>`
