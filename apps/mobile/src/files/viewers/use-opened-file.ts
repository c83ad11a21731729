/*
 * Opens a file through useLoaded and follows its transfer beside it. A change of file, stream or
 * maxBytes makes a new open callback, upon which useLoaded aborts, releases and opens again.
 */
import { useCallback, useState } from 'react'
import { createTransferProgressMeter, type TransferSample } from '../kinds/transfer-progress'
import type { FileSource, OpenedFile, OpenFileOptions } from '../transfers/file-source'
import { useLoaded } from './use-loaded'

/**
 * Kept outside the hook: useLoaded starts over whenever this function changes.
 */
const letGo = (file: OpenedFile) => file.release()

/** Brings a file to where a viewer can load it, for as long as the viewer is there. */
export function useOpenedFile(
  file: FileSource,
  isWanted: boolean,
  options: Pick<OpenFileOptions, 'stream' | 'maxBytes'> = {},
) {
  // Taken apart because the options object may be new on each render.
  const { stream = false, maxBytes } = options
  const [progress, setProgress] = useState<TransferSample | null>(null)
  const open = useCallback(
    (signal: AbortSignal) => {
      const measure = createTransferProgressMeter()
      setProgress(null)
      const onProgress = (loaded: number, total: number) => {
        // A late report of an aborted open must not overwrite the progress of the next one.
        if (!signal.aborted) setProgress(measure(loaded, total))
      }
      return file.open({ signal, stream, maxBytes, onProgress })
    },
    [file, stream, maxBytes],
  )
  return { ...useLoaded(isWanted, open, letGo), progress }
}
