/*
 * Holds the account's device list and the state of one rename or removal, and returns both with
 * the actions that change them. A reading starts when the screen gains focus and after a refresh;
 * its answer is merged with names and places already known. Opening sets a target, confirming
 * sends the request, and success updates this list and the shared session store before the target
 * is cleared. Refs guard the waiting times: one change runs at a time, and answers are dropped
 * after unmounting or a change of account.
 */
import { useIsFocused } from 'expo-router'
import { useCallback, useEffect, useRef, useState } from 'react'
import type { ApiFetchOptions } from '@/auth/api-fetch'
import { useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { DEVICE_LINK_API_BASE_URL } from '@/auth/session-realm'
import type { DeviceDirectoryEntry } from '@/device-link/provider/device-link-types'
import { readDirectory } from '@/device-link/provider/presence/read-directory'
import { revokedDevicesStore } from '@/device-link/provider/revoked-devices'
import { useTranslation } from '@/i18n/use-translation'
import { MAX_DEVICE_NAME_LENGTH } from '@/labels/computers/device-display-name'
import { normalizeDeviceDisplayName } from '@/labels/computers/device-identity'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { errorCode } from '@/lib/coded-error'
import { asRecord, readName } from '@/lib/read-record'
import { remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import { homeSyncState } from '../../data/sync/home-sync-state'
import { hydrateDeviceIdentityCache, reconcileDeviceIdentities } from './device-identity-cache'

const PATH = '/api/device-link/devices'
const TIMEOUT_MS = 8_000
/**
 * Shorter than the usual limit, because this reading follows a refused removal for which the user
 * is already waiting.
 */
const REREAD_TIMEOUT_MS = 5_000

type Devices = readonly DeviceDirectoryEntry[]
export type DeviceManager = ReturnType<typeof useDeviceManagement>

/** The account's devices as the cloud keeps them: read while the screen is in front, renamed and removed one at a time. */
export function useDeviceManagement() {
  const { apiFetch, initialized } = useAuth()
  // Coming back to the screen turns this from false to true, which makes the effect below read
  // again.
  const enabled = useIsFocused() && initialized
  const { t } = useTranslation()
  const [devices, setDevices] = useState<Devices>(devicesOfHome)
  // True from the first render, before any request is out, so that an empty list isn't taken for
  // an answer and no dialog opens yet.
  const [loading, setLoading] = useState(true)
  const [error, setError] = useState<string | null>(null)
  // The number itself means nothing; raising it makes the reading effect run again.
  const [refreshes, setRefreshes] = useState(0)
  const [renameTarget, setRenameTarget] = useState<DeviceDirectoryEntry | null>(null)
  const [renameDraft, setRenameDraft] = useState('')
  const [renameSaving, setRenameSaving] = useState(false)
  const [renameError, setRenameError] = useState<string | null>(null)
  const [deleteTarget, setDeleteTarget] = useState<DeviceDirectoryEntry | null>(null)
  const [deleteSaving, setDeleteSaving] = useState(false)
  const [deleteError, setDeleteError] = useState<string | null>(null)
  // The account at the first render. Later answers are checked against it, so those meant for one
  // account don't end up in another's list.
  const [owner] = useState(getMobileAuthOwner)
  const isMounted = useRef(true)
  // A ref and not state, because it must hold at once: a second tap before the next render would
  // still see the old saving flag.
  const isChanging = useRef(false)
  // Mirrors whether a dialog has a target. The effect reads it without depending on it, so opening
  // or closing a dialog doesn't start a reading.
  const isAsking = useRef(false)
  isAsking.current = renameTarget !== null || deleteTarget !== null

  useEffect(() => {
    // Set again here and not just in useRef, since React may run an effect, clean it up and run it
    // once more on the same component.
    isMounted.current = true
    return () => {
      isMounted.current = false
    }
  }, [])
  const isCurrent = useCallback(() => isMounted.current && isMobileAuthOwnerCurrent(owner), [owner])
  // The options are spread last, so a caller's timeoutMs replaces the default: explainRefusal
  // waits 5 seconds instead of 8.
  const request = (path: string, options: Omit<ApiFetchOptions, 'baseUrl'>) =>
    apiFetch<unknown>(path, { baseUrl: DEVICE_LINK_API_BASE_URL, timeoutMs: TIMEOUT_MS, ...options })
  // request is a new function in every render. Reached through a ref it needn't be a dependency,
  // which would start a reading after each render.
  const latestRequest = useRef(request)
  latestRequest.current = request

  // biome-ignore lint/correctness/useExhaustiveDependencies: each refresh reads again
  useEffect(() => {
    if (!enabled || isAsking.current || !isMobileAuthOwnerCurrent(owner)) return
    let isLatest = true
    // An answer from a run that has been replaced neither changes the list nor ends the loading
    // state, which by then belongs to the newer run.
    const finish = (apply: () => void) => {
      if (!isLatest || !isCurrent()) return
      apply()
      setLoading(false)
    }
    setLoading(true)
    setError(null)
    latestRequest
      .current(PATH, {})
      .then(readDirectory)
      .then(
        (answer) => finish(() => setDevices((shown) => mergeDevices(shown, answer.devices))),
        (failure) => finish(() => setError(humanizeRemoteError(failure))),
      )
    return () => {
      isLatest = false
    }
  }, [enabled, apiFetch, refreshes, owner, isCurrent])

  // A refresh during a change or an open dialog is dropped, not kept for later, so the list
  // doesn't change under the question.
  const refresh = useCallback(() => {
    if (!isChanging.current && !isAsking.current) setRefreshes((count) => count + 1)
  }, [])

  /** False when another change is on its way. */
  async function change(setSaving: (saving: boolean) => void, run: () => Promise<void>): Promise<boolean> {
    if (isChanging.current || !isCurrent()) return false
    isChanging.current = true
    setSaving(true)
    try {
      // The callers catch the failures of their requests inside run. True therefore says that it
      // ran, not that the server agreed, and confirmDelete keeps a flag of its own.
      await run()
      return true
    } finally {
      // The lock is released whatever happened; the saving flag is state and is touched only while
      // the component and account still hold.
      isChanging.current = false
      if (isCurrent()) setSaving(false)
    }
  }

  // Settles the simple cases without a request: an empty name is ignored, an unchanged one closes
  // the dialog, and one that is too long stays open with an error. Both sides are trimmed, so "
  // Mac " for a computer called "Mac" just closes it.
  async function confirmRename(given: string = renameDraft): Promise<void> {
    const target = renameTarget
    const name = given.trim()
    if (!target || !name || isChanging.current) return
    if (name === target.name.trim()) return setRenameTarget(null)
    if (name.length > MAX_DEVICE_NAME_LENGTH) {
      setRenameDraft(name)
      return setRenameError(t('devices.management.nameTooLong', { limit: MAX_DEVICE_NAME_LENGTH }))
    }
    const { deviceId } = target
    await change(setRenameSaving, async () => {
      setRenameError(null)
      try {
        const answer = await request(pathOf(deviceId), { method: 'PATCH', body: { name } })
        if (!isCurrent()) return
        // The name in the answer wins over the one sent, so the local copies match what the server
        // kept.
        const storedName = readName(asRecord(answer)?.name) ?? name
        const renamed = <Device extends { deviceId: string; name: string }>(device: Device) =>
          device.deviceId === deviceId ? { ...device, name: storedName } : device
        setDevices((shown) => shown.map(renamed))
        store.renameDevice(deviceId, storedName)
        store.setDeviceIdentity(store.getDeviceIdentity().map(renamed))
        setRenameTarget(null)
      } catch (failure) {
        if (isCurrent()) setRenameError(humanizeRemoteError(failure))
      }
    })
  }

  /** Why the computer was not let go: it is online, or was a moment ago. */
  async function explainRefusal(deviceId: string): Promise<string> {
    const assertCurrent = () => {
      if (!isCurrent()) throw new Error('STALE_DEVICE_MANAGEMENT')
    }
    // no-store keeps an older cached list from answering, as the question is whether the computer
    // is online now.
    const options = { timeoutMs: REREAD_TIMEOUT_MS, cache: 'no-store', assertCurrent } as const
    const answer = await request(PATH, options)
      .then(readDirectory)
      .catch(() => null)
    // Without a usable second answer the refusal itself is the best clue, so the message says that
    // the computer is online.
    if (!answer || !isCurrent()) return t('devices.management.deleteOnline')
    setDevices((shown) => mergeDevices(shown, answer.devices))
    const device = answer.devices.find((listed) => listed.deviceId === deviceId)
    if (!device) return t('devices.management.deleteFailed')
    return device.online ? t('devices.management.deleteOnline') : t('devices.management.deleteRejectedWhileOffline')
  }

  // Resolves to true only after the server confirmed the removal and the local copies are gone. In
  // the other cases the target stays, so the question can be asked again.
  async function confirmDelete(): Promise<boolean> {
    const target = deleteTarget
    if (!target) return false
    const { deviceId } = target
    let isDeleted = false
    await change(setDeleteSaving, async () => {
      setDeleteError(null)
      try {
        const answer = await request(pathOf(deviceId), { method: 'DELETE' })
        if (!isCurrent()) return
        // A request that succeeds isn't enough; the answer must carry deleted as exactly true.
        if (asRecord(answer)?.deleted !== true) return setDeleteError(t('devices.management.deleteFailed'))
        const isOther = (device: { deviceId: string }) => device.deviceId !== deviceId
        setDevices((shown) => shown.filter(isOther))
        store.removeDevice(deviceId)
        store.setDeviceIdentity(store.getDeviceIdentity().filter(isOther))
        revokedDevicesStore.clearRevoked(deviceId)
        setDeleteTarget(null)
        isDeleted = true
      } catch (failure) {
        const isRefused = errorCode(failure) === 'ALREADY_EXISTS'
        // explainRefusal is awaited inside the change, so deleteSaving stays true and the alert
        // returns once the reason is known.
        const message = isRefused ? await explainRefusal(deviceId) : humanizeRemoteError(failure)
        if (isCurrent()) setDeleteError(message)
      }
    })
    return isDeleted
  }

  return {
    ...{ devices, loading, error, refresh },
    ...{ renameTarget, renameDraft, setRenameDraft, renameSaving, renameError, confirmRename },
    // Does nothing while the list loads, a change runs or a removal is being asked about, so the
    // two dialogs never stand open together.
    openRename(device: DeviceDirectoryEntry) {
      if (loading || isChanging.current || deleteTarget) return
      setRenameTarget(device)
      setRenameDraft(device.name)
      setRenameError(null)
    },
    closeRename() {
      if (!isChanging.current) setRenameTarget(null)
    },
    ...{ deleteTarget, deleteSaving, deleteError, confirmDelete },
    openDelete(device: DeviceDirectoryEntry) {
      if (loading || isChanging.current || renameTarget) return
      setDeleteError(null)
      setDeleteTarget(device)
    },
    // Ignored while the request runs, since the target is still needed to report a failure.
    closeDelete() {
      if (!isChanging.current) setDeleteTarget(null)
    },
  }
}

/** What the home knows already stands here until the answer comes, or instead of it. */
const devicesOfHome = (): Devices => (homeSyncState.get().devices ?? []).map(({ device }) => device)

/**
 * Encoding keeps an id with a slash in it within a single path segment.
 */
const pathOf = (deviceId: string) => `${PATH}/${encodeURIComponent(deviceId)}`

/** What is shown already decides on places and on names that an answer lacks. */
function mergeDevices(shown: Devices, answer: Devices): Devices {
  const known = [...shown, ...store.getDeviceIdentity()]
  // An entry whose name normalizes to nothing is left out here, so it can't replace a usable name
  // for the same id. It still counts for the order.
  const named = known.filter(({ name }) => normalizeDeviceDisplayName(name))
  const cache = hydrateDeviceIdentityCache({
    names: Object.fromEntries(named.map(({ deviceId, name }) => [deviceId, name])),
    order: Object.fromEntries(known.map(({ deviceId }, place) => [deviceId, place])),
  })
  return reconcileDeviceIdentities(answer, cache).devices
}
