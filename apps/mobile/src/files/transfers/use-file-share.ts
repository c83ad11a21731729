/*
 * Runs one share at a time and tells how far it is. The controller in the ref marks the current
 * job; a new share, a cancel or leaving the screen aborts it, and late news of an older job is
 * dropped by comparing controllers.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { i18n } from '@/i18n/i18n'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { showAlert } from '@/platform/device/alerts'
import { createTransferProgressMeter, formatTransferProgress } from '../kinds/transfer-progress'
import type { FileSource } from './file-source'
import { shareRemoteFile } from './share-remote-file'

export interface FileShare {
  /** A file is being fetched. */
  isBusy: boolean
  /** How far it has come, in words. */
  progress: string
  share(file: FileSource): Promise<void>
  cancel(): void
}

/** Hands files of a computer to other apps, one at a time. Whoever gives up waiting leaves nothing on the phone. */
export function useFileShare(): FileShare {
  const running = useRef<AbortController | null>(null)
  const [busy, setBusy] = useState<{ progress: string } | null>(null)
  const cancel = useCallback(() => {
    running.current?.abort()
    running.current = null
    setBusy(null)
  }, [])
  // The callback never changes, so this cleanup runs when the component goes and not between
  // renders.
  useEffect(() => cancel, [cancel])
  const share = useCallback(async (file: FileSource) => {
    running.current?.abort()
    const job = new AbortController()
    running.current = job
    setBusy({ progress: '' })
    const measure = createTransferProgressMeter()
    const onProgress = (loaded: number, total: number) => {
      // Until the first bytes arrive the progress stays an empty text.
      if (running.current === job && loaded > 0) setBusy({ progress: formatTransferProgress(measure(loaded, total)) })
    }
    try {
      await shareRemoteFile(file, { signal: job.signal, onProgress })
    } catch (error) {
      // An abort was asked for, so it raises no alert.
      if (!job.signal.aborted)
        showAlert({ title: i18n.t('files.browser.shareFailed'), message: humanizeRemoteError(error) })
    } finally {
      // A replaced job may end after its successor began, and must not clear the successor's
      // state.
      if (running.current === job) {
        running.current = null
        setBusy(null)
      }
    }
  }, [])
  return { isBusy: busy !== null, progress: busy?.progress ?? '', share, cancel }
}
