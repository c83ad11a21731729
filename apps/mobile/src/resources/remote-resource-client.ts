/*
 * Asks computers, through the invoke function it is given, which resource collections they offer,
 * lists such a collection and runs actions on its items. Manifest replies are read field by field
 * into typed records, while list and action replies go back to the caller unread. Discovery first
 * picks its targets from the device list and the remembered home. It then keeps one manifest slot
 * for each target, fills the slots from memory, replaces them as answers arrive and merges them
 * into one home list. Targets and slots are matched by index, so both must stay in the same order.
 */
import { isChannelRefused } from 'tamber-shared/remote-errors'
import {
  REMOTE_RESOURCE_INVOKE_CHANNEL,
  REMOTE_RESOURCE_LIST_CHANNEL,
  REMOTE_RESOURCE_LIST_LIMIT,
  REMOTE_RESOURCE_MANIFEST_CHANNEL,
  REMOTE_RESOURCE_PROTOCOL_VERSION,
  type RemoteResourceRef,
} from 'tamber-shared/remote-resource-requests'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import { errorMessage } from '@/lib/coded-error'
import { asRecord, readFitting, readName, readNumber, readText } from '@/lib/read-record'
import { normalizeRemoteActions, type RemoteAction } from './remote-actions'
import {
  isMobileRemoteCollectionSupported,
  type RemoteHomeCollection,
  type RemoteResourceTarget,
} from './remote-collection-rows'
import { normalizeRemoteText } from './remote-resource'
import { type RemoteText, resolveRemoteText } from './remote-text'

const MAX_NAME = 160
const MAX_TITLE = 512
const MAX_FALLBACK = 64
const HOME_PLACEMENT = 'home-scope'
/** What the phone can draw of a resource. */
export const MOBILE_REMOTE_RESOURCE_PRIMITIVES = ['status', 'session-link', 'session-controls']

export interface RemoteCollectionInfo {
  readonly id: string
  readonly resourceKind: string
  readonly title: RemoteText
  readonly placement?: string
  readonly icon?: { readonly name: string; readonly fallbackText: string }
  readonly actions?: readonly RemoteAction[]
}
export interface RemoteResourceManifest {
  readonly protocolVersion: number
  readonly collections: readonly RemoteCollectionInfo[]
}

/**
 * An empty locale is left out of the message instead of being sent as an empty string.
 */
export const describeClient = (locale: string, primitives: readonly string[] = MOBILE_REMOTE_RESOURCE_PRIMITIVES) => ({
  protocolVersion: REMOTE_RESOURCE_PROTOCOL_VERSION,
  primitives,
  ...(locale && { locale }),
})

/** An older computer, which has nothing to offer. */
export const isRemoteResourcesUnsupported = (error: unknown): boolean =>
  isChannelRefused(error) || errorMessage(error).includes('CHANNEL_NOT_ALLOWED')

/**
 * Null has two causes here: the computer refused the channel, or its reply had no readable list of
 * collections. Other errors are thrown on, so that discovery can tell a failed connection from a
 * computer without this feature.
 */
export async function loadRemoteResourceManifest(
  invoke: DeviceInvoke,
  { deviceId }: RemoteResourceTarget,
  locale: string,
): Promise<RemoteResourceManifest | null> {
  try {
    const reply = await invoke(deviceId, REMOTE_RESOURCE_MANIFEST_CHANNEL, [{ client: describeClient(locale) }])
    return normalizeManifest(reply)
  } catch (error) {
    if (isRemoteResourcesUnsupported(error)) return null
    throw error
  }
}

export function normalizeManifest(reply: unknown): RemoteResourceManifest | null {
  const record = asRecord(reply)
  if (!record || !Array.isArray(record.collections)) return null
  // A manifest without a readable version counts as one of the phone's own version instead of
  // being turned down.
  const protocolVersion = readNumber(record.protocolVersion) ?? REMOTE_RESOURCE_PROTOCOL_VERSION
  return { protocolVersion, collections: readFitting(record.collections, readCollection) }
}

function readCollection(value: unknown): RemoteCollectionInfo | null {
  const record = asRecord(value)
  const id = readName(record?.id, MAX_NAME)
  const resourceKind = readName(record?.resourceKind, MAX_NAME)
  const title = normalizeRemoteText(record?.title, MAX_TITLE)
  // Id, kind and title are required. Collections the phone does not support end here as well, so
  // the merge does not have to check for them again.
  if (!id || !resourceKind || !title || !isMobileRemoteCollectionSupported(id)) return null
  const placement = readName(record?.placement, MAX_NAME)
  const icon = asRecord(record?.icon)
  const iconName = readName(icon?.name, MAX_NAME)
  const fallbackText = readText(icon?.fallbackText, MAX_FALLBACK)
  // Optional parts are spread in, so a missing one leaves no key behind. The icon needs a name,
  // but its fallback text may be empty, which is why that is compared with null.
  return {
    id,
    resourceKind,
    title,
    ...(placement && { placement }),
    ...(iconName && fallbackText !== null && { icon: { name: iconName, fallbackText } }),
    ...(record?.actions !== undefined && { actions: normalizeRemoteActions(record.actions) }),
  }
}

/** The computer's answer as it came: the caller tells a refusal from an empty list. */
export async function listRemoteCollection(
  invoke: DeviceInvoke,
  { deviceId }: RemoteResourceTarget,
  collectionId: string,
  locale: string,
  query?: string,
): Promise<unknown> {
  // Checked before anything is sent; as the function is async, the caller sees a rejected promise.
  if (!isMobileRemoteCollectionSupported(collectionId)) throw new Error('Unsupported mobile resource collection')
  const request = {
    client: describeClient(locale),
    collectionId,
    limit: REMOTE_RESOURCE_LIST_LIMIT,
    ...(query && { query }),
  }
  return invoke(deviceId, REMOTE_RESOURCE_LIST_CHANNEL, [request])
}

interface ResourceAction {
  collectionId: string
  actionId: string
  input?: object
  resourceRef?: RemoteResourceRef
}

/** The computer's answer as it came; what it did stands in its `result`. */
export async function invokeRemoteResourceAction(
  invoke: DeviceInvoke,
  { deviceId }: RemoteResourceTarget,
  action: ResourceAction,
  locale: string,
): Promise<unknown> {
  if (!isMobileRemoteCollectionSupported(action.collectionId)) throw new Error('Unsupported mobile resource collection')
  // The action's fields stand beside `client` at the top level of the request, so a field added to
  // ResourceAction becomes part of the message.
  return invoke(deviceId, REMOTE_RESOURCE_INVOKE_CHANNEL, [{ client: describeClient(locale), ...action }])
}

/** The computers to ask, and those away of which something is remembered. */
export function remoteResourceDiscoveryTargets(
  devices: readonly { deviceId: string; name: string; canOpen: boolean; state: string }[],
  home: readonly RemoteHomeCollection[],
): RemoteResourceTarget[] {
  // Device ids from the remembered home decide which offline computers are still worth a target.
  const remembered = new Set(home.flatMap(({ targets }) => targets.map(({ deviceId }) => deviceId)))
  // A computer that can be opened is always a target. One with canOpen false and state 'offline'
  // becomes a target marked offline if the home remembers it; in another state it is left out.
  return devices
    .filter(({ deviceId, canOpen, state }) => canOpen || (state === 'offline' && remembered.has(deviceId)))
    .map(({ deviceId, name, canOpen }) => ({
      deviceId,
      deviceName: deviceDisplayName(deviceId, name, devices),
      ...(!canOpen && { offline: true }),
    }))
}

/** Asks all computers at once what they add to the home; each answer shows as it comes. */
export async function discoverRemoteHomeCollections(
  invoke: DeviceInvoke,
  targets: readonly RemoteResourceTarget[],
  locale: string,
  remembered: readonly RemoteHomeCollection[] = [],
  onProgress?: (home: RemoteHomeCollection[]) => void,
): Promise<RemoteHomeCollection[]> {
  // The slot at index i belongs to targets[i]. Starting from memory means that the first progress
  // report already shows what the slower computers offered last time.
  const manifests = targets.map((target): RemoteResourceManifest | null => rememberedManifest(target, remembered))
  const merge = () => mergeManifests(targets, manifests, locale)
  const results = await Promise.allSettled(
    targets.map(async (target, at) => {
      // An offline computer keeps its remembered slot, and its null does not count as an answer
      // below.
      if (target.offline) return null
      const manifest = await loadRemoteResourceManifest(invoke, target, locale)
      // A null manifest is stored too, so a computer that refuses the channel loses its remembered
      // collections. A call that throws never gets here and leaves the slot as it was.
      manifests[at] = manifest
      onProgress?.(merge())
      return manifest
    }),
  )
  const failure = results.find((result) => result.status === 'rejected')
  const hasAnswer = results.some((result) => result.status === 'fulfilled' && result.value)
  const hasAnything = manifests.some((manifest) => manifest?.collections.length)
  // Fails only if a call failed, no manifest came and the slots hold no collection. If one
  // computer throws and another answers with an empty manifest, the result is an empty list; if
  // the one that throws is remembered with a collection, that collection is returned.
  if (failure && !hasAnswer && !hasAnything) throw failure.reason
  return merge()
}

/**
 * Turns the merged home back into the manifest of one computer, so that mergeManifests can treat
 * remembered and fresh data alike. The empty fallback text does no harm there, as the merge reads
 * only the icon's name.
 */
const rememberedManifest = ({ deviceId }: RemoteResourceTarget, home: readonly RemoteHomeCollection[]) => ({
  protocolVersion: REMOTE_RESOURCE_PROTOCOL_VERSION,
  collections: home
    .filter(({ targets }) => targets.some((target) => target.deviceId === deviceId))
    .map(({ targets: _, iconName, ...collection }) => ({
      ...collection,
      ...(iconName && { icon: { name: iconName, fallbackText: '' } }),
    })),
})

function mergeManifests(
  targets: readonly RemoteResourceTarget[],
  manifests: readonly (RemoteResourceManifest | null)[],
  locale: string,
): RemoteHomeCollection[] {
  const merged = new Map<string, RemoteHomeCollection>()
  targets.forEach(({ deviceId, deviceName }, at) => {
    for (const { id, resourceKind, title, placement, icon } of manifests[at]?.collections ?? []) {
      const known = merged.get(id)
      // The first target to list an id settles its kind, title and icon. If two computers list
      // 'teammates' with kind 'bot', one entry with two targets results; a third one with another
      // kind under that id is skipped.
      if (placement !== HOME_PLACEMENT || (known && known.resourceKind !== resourceKind)) continue
      const own = { id, resourceKind, placement: HOME_PLACEMENT, title: resolveRemoteText(title, locale) } as const
      const collection = known ?? { ...own, ...(icon && { iconName: icon.name }), targets: [] }
      // Setting a known key again keeps its place in the Map, so collections stay in the order in
      // which they first appeared.
      merged.set(id, { ...collection, targets: [...collection.targets, { deviceId, deviceName }] })
    }
  })
  return [...merged.values()]
}
