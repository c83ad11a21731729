/*
 * Reads folder listings from one computer and keeps the newest as React state. Each step takes a
 * number from a shared counter, and a result is used only while that number is the latest and the
 * same owner is signed in. Changing the computer or leaving raises the counter, which silences
 * reads under way. After a listing is shown, it may be read again until the drives are known.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { sleep } from '@/lib/clock'
import { type FolderListing, readFolderListing } from './folder-listing'

const DRIVE_RETRIES = 5
const DRIVE_RETRY_MS = 600

/** Walks through the folders of a computer. Only the latest step counts, and only for the computer of now. */
export function useFolderBrowser(deviceId: string) {
  const { invoke, openLink } = useDeviceLinkOperations()
  const [listing, setListing] = useState<FolderListing | null>(null)
  const [isReading, setReading] = useState(false)
  const [error, setError] = useState<string | null>(null)
  // A ref, since raising the number must not cause a render and running reads must see it at once.
  const reads = useRef(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another computer has other folders
  useEffect(() => {
    setListing(null)
    setError(null)
    setReading(false)
    return () => {
      reads.current += 1
    }
  }, [deviceId])

  const browse = useCallback(
    async (path: string, fallsBack = false) => {
      if (!deviceId) return
      const owner = getMobileAuthOwner()
      reads.current += 1
      const mine = reads.current
      // If step 4 is still waiting when step 5 begins, the counter is 5 and step 4 changes nothing
      // more.
      const isLatest = () => isMobileAuthOwnerCurrent(owner) && reads.current === mine
      const preSend = () => {
        if (!isLatest()) throw new Error('FOLDER_BROWSER_LEFT')
      }
      const read = (at: string) =>
        withTransientRemoteRetry(async () => {
          // Checked on each attempt before the link is opened, and again by the call itself just
          // before sending.
          preSend()
          await openLink(deviceId)
          return readFolderListing(await invoke(deviceId, 'fs:list-dir', [{ path: at || '~' }], { preSend }))
        })
      setReading(true)
      setError(null)
      try {
        let found = await read(path).catch((failure) => {
          // Falls back once, and not when '~' itself was what failed.
          if (fallsBack && path && path !== '~' && isLatest()) return read('~')
          throw failure
        })
        if (!isLatest()) return
        setListing(found)
        // Cleared before the drive retries, so the folders do not look unfinished meanwhile.
        setReading(false)
        // A computer may still be looking for its drives.
        for (let retry = 0; found.drivesPending && retry < DRIVE_RETRIES; retry++) {
          // At most five waits of 600 ms, so 3 seconds in all besides the reads themselves.
          await sleep(DRIVE_RETRY_MS)
          if (!isLatest()) return
          // A failed repeat stays silent and leaves the listing already shown.
          const again = await read(found.resolvedPath).catch(() => null)
          if (!again || !isLatest()) return
          found = again
          setListing(found)
        }
      } catch (failure) {
        if (isLatest()) setError(humanizeRemoteError(failure))
      } finally {
        // An outdated step must not clear the flag that a newer one has set.
        if (isLatest()) setReading(false)
      }
    },
    [deviceId, invoke, openLink],
  )
  /** Nobody waits for the answer any more. */
  const leave = useCallback(() => {
    reads.current += 1
    setReading(false)
  }, [])
  return { listing, isReading, error, browse, leave }
}
