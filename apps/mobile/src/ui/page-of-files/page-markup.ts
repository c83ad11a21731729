import { FILES_ORIGIN, type OwnAddresses } from './page/file-addresses'
import { FILES_PAGE } from './page/files.page.generated'

/** A page may use its own files and nothing else. */
const policyOf = (allowsWorkers: boolean) =>
  [
    "default-src 'none'",
    'img-src data: blob:',
    'media-src data: blob:',
    'font-src data: blob:',
    "style-src 'unsafe-inline' data: blob:",
    "script-src 'unsafe-inline' 'wasm-unsafe-eval' data: blob:",
    `worker-src ${allowsWorkers ? 'blob:' : "'none'"}`,
    'connect-src data: blob:',
    "form-action 'none'",
    `base-uri ${FILES_ORIGIN}`,
    "frame-src 'none'",
    "object-src 'none'",
  ].join('; ')

/** A page cannot leave by a link or a form: the page around it forbids that its frame goes anywhere. */
const OUTER_POLICY = `frame-src 'none'; form-action 'none'; base-uri ${FILES_ORIGIN}; object-src 'none'`

const OUTER_SCRIPT = `
var frame = document.querySelector('iframe')
addEventListener('message', function (event) {
  if (event.source === frame.contentWindow && typeof event.data === 'string') window.hostPage.post(event.data)
})
window.hostPage.onmessage = function (text) { frame.contentWindow.postMessage(text, '*') }
frame.srcdoc = PAGE`

/** A text within a script: it can neither end the script element nor break a line of it. */
const scriptText = (value: unknown) =>
  JSON.stringify(value).replace(
    /[<>&\u2028\u2029]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )

interface PageMarkupOptions {
  entry: string
  prelude: string
  allowsWorkers: boolean
  own: OwnAddresses
}

/** The page that shows another one, file by file. Its forms may be filled in and heard of, and are sent nowhere. */
export function pageOfFilesMarkup({ entry, prelude, allowsWorkers, own }: PageMarkupOptions): string {
  const policy = policyOf(allowsWorkers)
  const about = scriptText({ entry, prelude, policy, own })
  const inner = `<!doctype html><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${policy}">
<meta http-equiv="x-dns-prefetch-control" content="off"><script>{const PAGE=${about};${FILES_PAGE}}</script>`
  return `<!doctype html><html><head><meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta http-equiv="Content-Security-Policy" content="${OUTER_POLICY}">
<style>html,body{margin:0;height:100%;overflow:hidden}iframe{border:0;width:100%;height:100%;display:block}</style></head>
<body><iframe sandbox="allow-scripts allow-forms" allow=""></iframe><script>const PAGE=${scriptText(inner)};${OUTER_SCRIPT}</script></body></html>`
}
