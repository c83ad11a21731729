/*
 * Runs inside the web page: fetches the document and the worker, opens the document with the PDF
 * library, then joins the page list and the search to the app through JSON messages. Wishes from
 * the app come in through `hostPage.onmessage`, which takes only passwords until the document is
 * open and only search, step and zoom afterwards. An error on the way ends in one `failed`
 * message.
 */
import type * as PdfJs from 'pdfjs-dist'
import { createPageList } from './page-list'
import type { PdfNews, PdfWish } from './pdf-messages'
import { createSearch } from './search'

declare const pdfjsLib: typeof PdfJs
declare const hostPage: { post(text: string): void; onmessage: ((text: string) => void) | null }

const tell = (news: PdfNews) => hostPage.post(JSON.stringify(news))

/** Files that the library asks for by need: characters of Asian scripts, standard fonts, decoders of scanned pages. */
class Files {
  async fetch({ kind, filename }: { kind: string; filename: string }): Promise<Uint8Array> {
    // An unlisted kind gives the folder `undefined`, so the request fails instead of reaching
    // another folder.
    const folder = { cMapUrl: 'cmaps', standardFontDataUrl: 'fonts', wasmUrl: 'wasm' }[kind]
    const answer = await fetch(`${folder}/${filename}`)
    if (!answer.ok) throw new Error(`${kind} lacks ${filename}`)
    return new Uint8Array(await answer.arrayBuffer())
  }
}

async function open(): Promise<void> {
  const [worker, content] = await Promise.all(['pdf.worker.js', 'document.pdf'].map((name) => fetch(name)))
  if (!worker || !content?.ok) throw new Error('The document did not come')
  // The worker starts from a blob URL made of the fetched script, labelled as JavaScript.
  pdfjsLib.GlobalWorkerOptions.workerSrc = URL.createObjectURL(
    new Blob([await worker.blob()], { type: 'text/javascript' }),
  )
  const loading = pdfjsLib.getDocument({
    ...{ data: new Uint8Array(await content.arrayBuffer()), BinaryDataFactory: Files },
    // The page has no addresses of its own: all of it comes through the factory above.
    ...{ useWorkerFetch: false, cMapUrl: 'cmaps/', cMapPacked: true, standardFontDataUrl: 'fonts/', wasmUrl: 'wasm/' },
  })
  let unlock: ((password: string) => void) | null = null
  // The library calls this again after a wrong password, with a fresh `update`; `loading.promise`
  // stays pending meanwhile.
  loading.onPassword = (update: (password: string) => void, reason: number) => {
    unlock = update
    tell({ type: 'password', isWrong: reason === pdfjsLib.PasswordResponses.INCORRECT_PASSWORD })
  }
  hostPage.onmessage = (text) => {
    const wish = JSON.parse(text) as PdfWish
    if (wish.type === 'password') unlock?.(wish.password)
  }
  const pdf = await loading.promise
  const list = await createPageList(pdfjsLib, pdf, (page) => tell({ type: 'page', page }))
  const search = createSearch(pdf, list, (news) => tell({ type: 'search', ...news }))
  // Replaces the password handler before `opened` is told, so a wish sent in answer to that
  // message finds the list and the search ready.
  hostPage.onmessage = (text) => {
    const wish = JSON.parse(text) as PdfWish
    if (wish.type === 'search') void search.find(wish.query)
    else if (wish.type === 'step') search.step(wish.by)
    else if (wish.type === 'zoom') list.zoom(wish.by)
  }
  tell({ type: 'opened', pages: pdf.numPages })
}

open().catch((error) => tell({ type: 'failed', isNoDocument: error?.name === 'InvalidPDFException' }))
