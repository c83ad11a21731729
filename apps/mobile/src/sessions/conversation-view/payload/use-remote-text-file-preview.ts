/*
 * Lets a component read a text file on demand and follow the progress as a TextPreviewState.
 * Nothing is fetched until loadPreview runs; the reader's answer, or its rejection turned into a
 * failed read, lands in one state that is translated for display at each render. A change of path
 * or reader aborts the running request and returns to idle.
 */
import { useEffect, useRef, useState } from 'react'
import {
  describeTextPreviewFailure,
  remoteFilePreviewKind,
  type TextFileRead,
  type TextPreviewState,
} from '@/files/kinds/preview-kinds'
import { formatRemoteError } from '@/lib/remote-error'

export type TextFileReader = (path: string, options: { signal: AbortSignal }) => Promise<TextFileRead>

/** Reads a text file of the computer when asked to. Only the latest answer for the present path counts. */
export function useRemoteTextFilePreview(path: string, reader?: TextFileReader) {
  const [state, setState] = useState<{ status: 'idle' | 'loading' } | { status: 'done'; read: TextFileRead }>({
    status: 'idle',
  })
  const running = useRef<AbortController | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was read belongs to this path and reader
  useEffect(() => {
    setState({ status: 'idle' })
    return () => running.current?.abort()
  }, [path, reader])
  const previewKind = remoteFilePreviewKind(path)
  const canPreview = previewKind === 'text' && path !== '' && reader !== undefined
  const loadPreview = async () => {
    // A call during loading is ignored, but after a finished read, good or failed, it reads
    // afresh.
    if (!canPreview || state.status === 'loading') return
    running.current?.abort()
    const request = new AbortController()
    running.current = request
    setState({ status: 'loading' })
    const read = await reader(path, { signal: request.signal }).catch(
      (error): TextFileRead => ({ success: false, error: formatRemoteError(error), size: 0 }),
    )
    // The signal is also the staleness check: a reader that ignores the abort and answers late
    // still writes nothing.
    if (!request.signal.aborted) setState({ status: 'done', read })
  }
  return { canPreview, loadPreview, previewKind, previewState: presented(state) }
}

function presented(state: { status: 'idle' | 'loading' } | { status: 'done'; read: TextFileRead }): TextPreviewState {
  if (state.status !== 'done') return { status: state.status }
  const { success, data, size } = state.read
  // Success without string data counts as unavailable too.
  return success && typeof data === 'string'
    ? { status: 'ready', data, size }
    : { status: 'unavailable', message: describeTextPreviewFailure(state.read) }
}
