/*
 * Keeps the listing of one remote folder up to date on the screen. A cached listing fills in until
 * the computer answers, and each successful reading replaces it both on the screen and in the
 * cache. Readings start when the folder opens, when the connection epoch changes, when a watch
 * event concerns the folder, and when the caller refreshes. Since they may end after the user has
 * moved on, state is tagged with a key made of device, working folder and path, and is used only
 * while that key is the current one.
 */
import { useCallback, useEffect, useId, useMemo, useRef, useState } from 'react'
import { fsWatchTopic } from 'tamber-shared/event-topics'
import { useDeviceConnection, useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { onFileBrowserWatchEvent } from '@/device-link/provider/push-listeners'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { sleep } from '@/lib/clock'
import { CodedError, errorCode } from '@/lib/coded-error'
import { asRecord, readText } from '@/lib/read-record'
import { parentRelPath } from '../kinds/remote-paths'
import type { BrowsedFolder } from './browsed-folder'
import { type FolderEntry, normalizeRemoteOpDirEntries } from './folder-entries'
import { getCachedListingSync, readCachedListing, storeCachedListing } from './listing-cache'

/** An agent writes many files at once, and may go on for minutes: between two readings the folder rests this long. */
const GATHER_MS = 250

export interface FolderListing {
  /** Null until something is known of the folder. */
  entries: FolderEntry[] | null
  /**
   * True during later readings as well, so entries may already be there while this is set.
   */
  isLoading: boolean
  /**
   * Can stand beside entries: a failed reading keeps the listing that was known before.
   */
  error: unknown
  refresh(): Promise<void>
}

/**
 * Matched as part of the error code or, if there is no code, of the error written as text.
 */
const GONE = /NOT_FOUND|ENOENT|ENOTDIR/
/** Whether the computer said that there is no such folder, rather than nothing. */
export const isFolderGone = (error: unknown): boolean => GONE.test(errorCode(error) ?? String(error))

/** What a folder of the computer holds, from the phone at first, and again whenever something changes in it. */
export function useFolderListing(
  transport: MobileTamberTransport,
  folder: BrowsedFolder,
  relPath: string,
): FolderListing {
  const { deviceId, workdir } = folder
  const { openLink } = useDeviceLinkOperations()
  const { connectionEpoch } = useDeviceConnection(deviceId)
  const key = JSON.stringify([deviceId, workdir, relPath])
  const [shown, setShown] = useState<{ key: string; entries: FolderEntry[] | null; error: unknown } | null>(null)
  const [reading, setReading] = useState<string | null>(null)
  // A reading that began for another folder compares its own key with this ref when it ends. The
  // key in its closure alone could not tell it that the folder has changed.
  const latest = useRef(key)
  latest.current = key

  const read = useCallback(async () => {
    if (!workdir) return
    const place = { deviceId, workdir }
    const isShown = () => latest.current === key
    setReading(key)
    try {
      const answer = await withTransientRemoteRetry(async () => {
        await openLink(deviceId)
        return transport.fileBrowser.listDir(workdir, relPath)
      })
      // A listing is an array. Anything else is taken as a refusal, whose code, if it has one,
      // becomes the code of the error.
      if (!Array.isArray(answer)) throw new CodedError(readText(asRecord(answer)?.code) ?? 'READ_FAILED')
      const entries = normalizeRemoteOpDirEntries(answer)
      if (isShown()) setShown({ key, entries, error: null })
      // Stored even when the folder is no longer on the screen, since the answer is still right
      // for its own place.
      storeCachedListing(place, relPath, entries)
    } catch (error) {
      const isGone = isFolderGone(error)
      // Emptied in the cache too, or the next visit would begin with files from a folder that no
      // longer exists.
      if (isGone) storeCachedListing(place, relPath, [])
      if (isShown())
        setShown((known) => ({ key, entries: isGone ? [] : known?.key === key ? known.entries : null, error }))
    } finally {
      // Cleared only by the reading that set it. Otherwise the end of a slow reading of folder A
      // would switch off the loading state of folder B.
      setReading((of) => (of === key ? null : of))
    }
  }, [key, deviceId, workdir, relPath, transport, openLink])

  // Followed first: what changes after the reading is told.
  useFolderChanges(folder, relPath, read)
  // biome-ignore lint/correctness/useExhaustiveDependencies: what changed while the computer was away was never told
  useEffect(() => {
    let isWanted = true
    // The cache and the computer are asked side by side. If the computer answers first, its
    // entries stay and the older ones from the cache are dropped.
    void readCachedListing({ deviceId, workdir }, relPath).then((entries) => {
      if (isWanted && entries)
        setShown((known) => (known?.key === key && known.entries ? known : { key, entries, error: null }))
    })
    void read()
    return () => {
      isWanted = false
    }
  }, [read, connectionEpoch])

  const current = shown?.key === key ? shown : null
  return useMemo(
    () => ({
      entries: current?.entries ?? getCachedListingSync({ deviceId, workdir }, relPath),
      isLoading: reading === key,
      error: current?.error ?? null,
      refresh: read,
    }),
    [current, deviceId, workdir, relPath, reading, key, read],
  )
}

function useFolderChanges({ deviceId, workdir }: BrowsedFolder, relPath: string, onChange: () => Promise<void>): void {
  const { subscribe, unsubscribe } = useDeviceLinkOperations()
  const owner = `files:${useId()}`
  useEffect(() => {
    if (!workdir) return
    const topics = [fsWatchTopic(workdir)]
    void subscribe(owner, deviceId, topics).catch(() => undefined)
    return () => void unsubscribe(owner, deviceId, topics).catch(() => undefined)
  }, [subscribe, unsubscribe, owner, deviceId, workdir])
  useEffect(() => {
    let isLive = true
    // At most one loop runs for each effect. isBusy marks it as running, and isStale says that
    // something has changed since the last reading began.
    let [isBusy, isStale] = [false, false]
    // Three events within 100 ms lead to one reading: the first starts the loop, the others only
    // set isStale, and after the 250 ms rest a single call covers them all. onChange must not
    // reject, or isBusy would stay set and later changes would go unread.
    const readAgain = async () => {
      isStale = true
      if (isBusy) return
      isBusy = true
      while (isStale && isLive) {
        await sleep(GATHER_MS)
        // Cleared before the reading, not after it, so that a change during the reading sets it
        // again and causes one more round.
        isStale = false
        if (isLive) await onChange()
      }
      isBusy = false
    }
    const stop = onFileBrowserWatchEvent((event) => {
      const changed = event.relPath
      // An event without a path may concern any folder. Otherwise the folder itself or a direct
      // child counts: "src/a.ts" refreshes "src" but not the root, while "a.txt" has no parent and
      // so belongs to the root, whose path is "".
      const isHere = changed === undefined || changed === relPath || (parentRelPath(changed) ?? '') === relPath
      if (event.workdir === workdir && isHere) void readAgain()
    })
    return () => {
      isLive = false
      stop()
    }
  }, [workdir, relPath, onChange])
}
