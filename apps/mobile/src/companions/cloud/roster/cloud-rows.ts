import { deviceDisplayName } from '@/labels/computers/device-display-name'
import { type RemoteCollectionRow, toRemoteCollectionRow } from '@/resources/remote-collection-rows'
import type { CloudCompanionActor } from '@/resources/snapshot-record'

export type CloudActor = CloudCompanionActor
type HousedActor = CloudActor & { homeDeviceId: string }

/** Of a companion whose home has not listed it. */
export const CLOUD_ROW_REVISION = 'cloud'
const COLLECTION = 'teammates'

const isHoused = (actor: CloudActor): actor is HousedActor =>
  actor.kind === 'bot' && actor.externalId !== '' && Boolean(actor.homeDeviceId)

/** The teammates of all computers, each companion of the cloud once and at its home, also while that says nothing of it. */
export function cloudCompanionRows(
  rows: readonly RemoteCollectionRow[],
  actors: readonly CloudActor[],
  deviceNames: ReadonlyMap<string, string> = new Map(),
): RemoteCollectionRow[] {
  const companions = new Map(actors.filter(isHoused).map((actor) => [actor.externalId, actor]))
  const isAtHome = ({ host, item: { ref } }: RemoteCollectionRow) => {
    const companion = ref.kind === 'bot' ? companions.get(ref.id) : undefined
    return !companion || companion.homeDeviceId === host.deviceId
  }
  const kept = rows.filter(isAtHome)
  const listed = new Set(kept.flatMap(({ item: { ref } }) => (ref.kind === 'bot' ? [ref.id] : [])))
  const missing = [...companions.values()].filter(({ externalId }) => !listed.has(externalId))
  return [...kept, ...missing.map((actor) => cloudRow(actor, deviceNames))]
}

function cloudRow(actor: HousedActor, deviceNames: ReadonlyMap<string, string>): RemoteCollectionRow {
  const { homeDeviceId: deviceId, externalId, name } = actor
  const host = { deviceId, deviceName: deviceDisplayName(deviceId, deviceNames.get(deviceId) ?? '') }
  return toRemoteCollectionRow(host, {
    ref: { collectionId: COLLECTION, kind: 'bot', id: externalId },
    revision: CLOUD_ROW_REVISION,
    display: { title: name, avatar: avatarOf(actor.avatar, name) },
    links: [],
  })
}

/** Its picture: one of the app's own, a sign, or one on the web. */
export const companionAvatar = (avatar: string | null, name: string) => ({
  avatar: avatarOf(avatar, name),
  ...(avatar?.startsWith('https://') && { imageUrl: avatar }),
})

function avatarOf(avatar: string | null, name: string) {
  const [fallbackText = 'C'] = name.trim()
  if (avatar?.startsWith('zephyn://avatar/')) return { kind: 'asset', value: avatar, fallbackText }
  if (!avatar || /^https?:/.test(avatar)) return { kind: 'text', value: fallbackText, fallbackText }
  return { kind: 'emoji', value: avatar, fallbackText }
}

/** The companion of the cloud that lives on this computer; null for one that the cloud doesn't know there. */
export const cloudActorAt = (actors: readonly CloudActor[], deviceId: string, botId: string): CloudActor | null =>
  actors.find(
    ({ kind, externalId, homeDeviceId }) =>
      kind === 'bot' && externalId === botId && deviceId !== '' && homeDeviceId === deviceId,
  ) ?? null

export const cloudActorForRow = (
  actors: readonly CloudActor[],
  { host, item: { ref } }: RemoteCollectionRow,
): CloudActor | null => (ref.kind === 'bot' ? cloudActorAt(actors, host.deviceId, ref.id) : null)
