import { deviceDisplayName } from '@/labels/computers/device-display-name'
import { asRecord, parseJson, readFitting, readName, readText } from '@/lib/read-record'
import { normalizeRemoteResource, type RemoteResource } from './remote-resource'

/** A computer as it is asked for its collections. */
export interface RemoteResourceTarget {
  readonly deviceId: string
  readonly deviceName: string
  /** Out of reach: only what is remembered of it counts. */
  readonly offline?: boolean
}
/** A collection that some computers add to the home. */
export interface RemoteHomeCollection {
  readonly id: string
  readonly title: string
  readonly resourceKind: string
  readonly placement: 'home-scope'
  readonly iconName?: string
  readonly targets: readonly RemoteResourceTarget[]
}
/** One item of a collection on one computer. */
export interface RemoteCollectionRow {
  readonly host: RemoteResourceTarget
  readonly item: RemoteResource
  readonly key: string
}

const MAX_ITEMS = 200
const MAX_TARGETS = 32
const MAX_TARGET_CHARS = 256
const MAX_TARGETS_TEXT = 32_000

/** Not offered on phones, whatever a computer lists. */
export const isMobileRemoteCollectionSupported = (collectionId: string): boolean => collectionId !== 'routines'

export function normalizeRemoteCollectionItems(reply: unknown, collectionId: string): RemoteResource[] {
  const items = asRecord(reply)?.items
  if (!Array.isArray(items) || !isMobileRemoteCollectionSupported(collectionId)) return []
  return items.slice(0, MAX_ITEMS).flatMap((item) => normalizeRemoteResource(item, collectionId) ?? [])
}

export const toRemoteCollectionRow = (host: RemoteResourceTarget, item: RemoteResource): RemoteCollectionRow => ({
  host,
  item,
  key: JSON.stringify([host.deviceId, item.ref.collectionId, item.ref.kind, item.ref.id]),
})

/** The conversation in which the user talks with a teammate. */
export function conversationSessionId({ item }: Pick<RemoteCollectionRow, 'item'>): string | null {
  const link = item.links.find(({ rel, target }) => rel === 'conversation' && target.kind === 'session')
  return link?.target.kind === 'session' ? link.target.sessionId : null
}

/** The rows of the targets in their order: new ones of the computers that answered, the old ones of the others. */
export const mergeRemoteCollectionHostShards = <Row extends RemoteCollectionRow>(
  previous: readonly Row[],
  fresh: readonly Row[],
  answered: ReadonlySet<string>,
  targets: readonly RemoteResourceTarget[],
): Row[] =>
  targets.flatMap(({ deviceId }) =>
    (answered.has(deviceId) ? fresh : previous).filter(({ host }) => host.deviceId === deviceId),
  )

/** What reads the same as before is the same row as before: nobody draws it again. */
export function keepSameRows(
  previous: readonly RemoteCollectionRow[],
  fresh: readonly RemoteCollectionRow[],
): RemoteCollectionRow[] {
  const known = new Map(previous.map((row) => [row.key, row]))
  return fresh.map((row) => {
    const before = known.get(row.key)
    return before && JSON.stringify(before) === JSON.stringify(row) ? before : row
  })
}

/** Computers as a route carries them. */
export const serializeRemoteResourceTargets = (targets: readonly RemoteResourceTarget[]): string =>
  JSON.stringify(
    targets.slice(0, MAX_TARGETS).map(({ deviceId, deviceName }) => ({
      deviceId: deviceId.slice(0, MAX_TARGET_CHARS),
      deviceName: deviceName.slice(0, MAX_TARGET_CHARS),
    })),
  )

export function parseRemoteResourceTargets(value: unknown): RemoteResourceTarget[] {
  const text = readText(Array.isArray(value) ? value[0] : value, MAX_TARGETS_TEXT)
  const list = parseJson(text ?? '')
  return Array.isArray(list) ? readFitting(list.slice(0, MAX_TARGETS), readRemoteResourceTarget) : []
}

export function readRemoteResourceTarget(value: unknown): RemoteResourceTarget | null {
  const record = asRecord(value)
  const deviceId = readName(record?.deviceId, MAX_TARGET_CHARS)
  const deviceName = readText(record?.deviceName) ?? ''
  if (!deviceId || deviceName.length > MAX_TARGET_CHARS) return null
  return { deviceId, deviceName: deviceDisplayName(deviceId, deviceName) }
}
