/*
 * Renders markdown text and supplies the pictures it names by relative path. The hook collects the
 * names, reads each file through `file.beside` and hands the reader a map from the name as written
 * to a data URI. The text shows at once, and the pictures follow together when all reads have
 * ended.
 */
import { useEffect, useState } from 'react'
import { encodeBase64 } from 'tamber-shared/base64'
import { createSlots } from '@/lib/slots'
import { files } from '@/platform/files/files'
import { MarkdownFileReader } from '@/sessions/conversation-view/markdown/markdown-file-reader'
import type { FileSource } from '../../transfers/file-source'
import type { ViewerProps } from '../viewer-props'

/**
 * Equals 4 × 1024 × 1024, measured before the picture is turned into base64, which makes it a
 * third longer.
 */
const MAX_PICTURE_BYTES = 4_194_304
const MOST_PICTURES = 40
/**
 * Takes the target up to a space, `)` or `>`: `![plan](<img/a.png> "Plan")` gives `img/a.png`.
 */
const PICTURES = /!\[[^\]\n]*\]\(\s*<?([^)\s>]+)/g

/** A markdown document with the pictures that lie beside it. */
export function MarkdownViewer({ file, text, ...props }: ViewerProps & { text: string }) {
  return (
    <MarkdownFileReader
      markdown={text}
      imageSources={usePicturesBeside(file, text)}
      targetLine={props.targetLine}
      onPageSwipe={props.onPageSwipe}
      onQuoteSelection={props.onQuoteSelection}
      testID="filePreview.markdown"
    />
  )
}

function usePicturesBeside(file: FileSource, text: string): ReadonlyMap<string, { uri: string }> | undefined {
  const [pictures, setPictures] = useState<ReadonlyMap<string, { uri: string }>>()
  useEffect(() => {
    const named = [...new Set([...text.matchAll(PICTURES)].map(([, target]) => target as string))]
    // Drops targets with a scheme, a leading slash or a leading `#`; `img/a.png` stays.
    const wanted = named.filter((target) => !/^(?:[a-z][a-z0-9+.-]*:|\/|#)/i.test(target)).slice(0, MOST_PICTURES)
    if (wanted.length === 0) return
    const request = new AbortController()
    const inSlot = createSlots(2)
    const found = new Map<string, { uri: string }>()
    // Settled instead of all, so one unreadable picture doesn't cost the others.
    void Promise.allSettled(
      wanted.map((target) =>
        inSlot(async () => {
          const uri = await pictureOf(file, target, request.signal)
          if (uri) found.set(target, { uri })
        }),
      ),
    ).then(() => {
      if (!request.signal.aborted && found.size > 0) setPictures(found)
    })
    return () => request.abort()
  }, [file, text])
  return pictures
}

/** As data: the page of a document may load nothing by address. */
async function pictureOf(file: FileSource, target: string, signal: AbortSignal): Promise<string | null> {
  // Pictures still waiting for a slot when the text changes or the viewer closes stop here, before
  // anything is opened.
  signal.throwIfAborted()
  // `a%20b.png?x=1` asks for `a b.png`.
  const picture = file.beside?.(decodeURI(target.split(/[?#]/, 1)[0] as string))
  const opened = await picture?.open({ signal })
  if (!opened) return null
  try {
    if (!opened.mimeType.startsWith('image/') || opened.size > MAX_PICTURE_BYTES) return null
    return `data:${opened.mimeType};base64,${encodeBase64(await files.readBytes(opened.url))}`
  } finally {
    // Runs after the bytes are read, and also when the type or size is refused or reading fails.
    opened.release()
  }
}
