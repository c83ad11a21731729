import { type Ref, useEffect, useImperativeHandle, useMemo, useRef } from 'react'
import type { StyleProp, ViewStyle } from 'react-native'
import { decodeBase64, encodeBase64 } from 'tamber-shared/base64'
import { parseJson } from '@/lib/read-record'
import { createSlots } from '@/lib/slots'
import { files } from '@/platform/files/files'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import type { EmbeddedPageHandle } from '@/platform/views/embedded-page-types'
import type { PageAnswer, PageRequest } from './page/page-messages'
import { pageOfFilesMarkup } from './page-markup'
import { servedMimeType } from './served-types'

/** A file of the page: on this phone until it is released, carried by the app, or elsewhere and read piece by piece. */
export type PageFile = { mimeType?: string } & (
  | { uri: string; size: number; release?(): void }
  | { text: string }
  | { base64: string }
  | { size: number; read(offset: number, length: number): Promise<Uint8Array> }
)
export interface PageOfFilesHandle {
  /** Arrives in the page as `window.hostPage.onmessage(text)`. */
  post(text: string): void
}
interface PageOfFilesProps {
  /** The document to begin with, by its path below the page's folder. */
  entry: string
  /** Called when the page first needs a file of its folder. Null, or a failure: it has none there. */
  readFile: (path: string, signal: AbortSignal) => Promise<PageFile | null>
  /** A program that runs before those of the page. */
  prelude?: string
  /** Addresses that begin like one of these mean files of the page's folder too. */
  aliases?: readonly string[]
  /** The folder is a server: it answers to what follows a "?", and is asked with it. */
  keepsQueries?: boolean
  /** For the app's own viewers: they work beside the page, so that it can be scrolled meanwhile. */
  allowsWorkers?: boolean
  /** The page's programs reach it by `window.hostPage.post(text)`. */
  onMessage?: (text: string) => void
  /** A link out of the folder was tapped; the page itself goes nowhere. */
  onOpenLink?: (url: string) => void
  onShown?: () => void
  onError?: () => void
  title?: string
  style?: StyleProp<ViewStyle>
  testID?: string
  ref?: Ref<PageOfFilesHandle>
}

/** Also whole pieces of those in which computers send the files of plugins. */
const PIECE_BYTES = 786_432
const AT_ONCE = 4

/** Names that begin with a dot are nobody's business, and nothing leads out of the folder. */
const mayRead = (path: unknown): path is string =>
  typeof path === 'string' &&
  path !== '' &&
  !/[\\:\0\r\n]/.test(path.split('?', 1)[0] ?? '') &&
  (path.split('?', 1)[0] ?? '').split('/').every((segment) => segment !== '' && !segment.startsWith('.'))

/**
 * Shows a page of files that somebody else has written. It gets each file when it asks for it, has no origin, and no
 * way to tell anybody what it has read.
 */
export function PageOfFiles(props: PageOfFilesProps) {
  const { entry, prelude = '', allowsWorkers = false, keepsQueries = false, title, style, testID, ref } = props
  const aliases = JSON.stringify(props.aliases ?? [])
  const page = useRef<EmbeddedPageHandle>(null)
  const latest = useRef(props)
  latest.current = props
  const html = useMemo(
    () => pageOfFilesMarkup({ entry, prelude, allowsWorkers, own: { aliases: JSON.parse(aliases), keepsQueries } }),
    [entry, prelude, allowsWorkers, aliases, keepsQueries],
  )
  const server = useMemo(
    () =>
      createFileServer(
        (answer) => page.current?.post(JSON.stringify(answer)),
        (path, signal) => latest.current.readFile(path, signal),
      ),
    [],
  )
  useEffect(() => server.stop, [server])
  useImperativeHandle(ref, () => ({
    post: (text) => page.current?.post(JSON.stringify({ type: 'message', text } satisfies PageAnswer)),
  }))
  const receive = (text: string) => {
    const request = parseJson(text) as PageRequest | null
    const { onOpenLink, onShown, onError, onMessage } = latest.current
    switch (request?.type) {
      case 'read':
        return void server.read(request.id, request.path)
      case 'more':
        return server.more(request.id)
      case 'link':
        return onOpenLink?.(String(request.url))
      case 'shown':
        return onShown?.()
      case 'failed':
        return onError?.()
      case 'message':
        return onMessage?.(String(request.text))
    }
  }
  return (
    <EmbeddedPage
      ref={page}
      isolated
      onError={props.onError}
      onMessage={receive}
      source={{ html }}
      style={style}
      testID={testID}
      title={title}
    />
  )
}

function readerOf(file: PageFile): (offset: number, length: number) => Promise<Uint8Array> {
  if ('read' in file) return file.read
  if ('uri' in file) return (offset, length) => files.readBytes(file.uri, { offset, length })
  const content = 'text' in file ? new TextEncoder().encode(file.text) : (decodeBase64(file.base64) ?? new Uint8Array())
  return async (offset, length) => content.subarray(offset, offset + length)
}

/** Hands out files in pieces, each once the one before has arrived: no file stands in memory as a whole. */
function createFileServer(answer: (answer: PageAnswer) => void, readFile: PageOfFilesProps['readFile']) {
  const inSlot = createSlots(AT_ONCE)
  const stopping = new AbortController()
  const arrivals = new Map<number, () => void>()
  const arrived = (id: number) => new Promise<void>((resolve) => arrivals.set(id, resolve))

  async function send(id: number, path: string): Promise<void> {
    const file = mayRead(path) ? await readFile(path, stopping.signal) : null
    if (!file) return answer({ type: 'missing', id })
    const bytesOf = readerOf(file)
    const size = 'size' in file ? file.size : (await bytesOf(0, Number.POSITIVE_INFINITY)).length
    try {
      const mimeType = file.mimeType ?? servedMimeType(path)
      for (let offset = 0; offset === 0 || offset < size; offset += PIECE_BYTES) {
        stopping.signal.throwIfAborted()
        const length = Math.min(PIECE_BYTES, size - offset)
        const bytes = length > 0 ? await bytesOf(offset, length) : new Uint8Array()
        const isLast = offset + PIECE_BYTES >= size
        const next = isLast ? null : arrived(id)
        answer({ type: 'piece', id, base64: encodeBase64(bytes), isLast, mimeType })
        await next
      }
    } finally {
      if ('uri' in file) file.release?.()
    }
  }
  return {
    read: (id: number, path: string) =>
      inSlot(() => send(id, path)).catch(() => {
        if (!stopping.signal.aborted) answer({ type: 'missing', id })
      }),
    more(id: number): void {
      arrivals.get(id)?.()
      arrivals.delete(id)
    },
    stop(): void {
      stopping.abort()
      for (const arrive of arrivals.values()) arrive()
    },
  }
}
