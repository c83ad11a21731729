import { SESSION_CARDS_PLACEMENT } from 'tamber-shared/remote-resources'
import type { RemoteSyncRun } from '@/device-link/remote-sync/sync-coordinator'
import { getRemoteResource, type RemoteResourceContent } from '@/resources/read-remote-resource'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { loadRemoteResourceManifest, type RemoteCollectionInfo } from '@/resources/remote-resource-client'
import { isNotFound, type ResourceLink } from './resource-conversation'

const MAX_CARDS = 4

/** What the computer puts beside the conversations of its tasks. */
export async function readCardCollections(
  { invoke, openLink }: ResourceLink,
  host: RemoteResourceTarget,
  language: string,
): Promise<RemoteCollectionInfo[]> {
  await openLink(host.deviceId)
  const manifest = await loadRemoteResourceManifest(invoke, host, language)
  const isCard = ({ placement }: RemoteCollectionInfo) => placement === `session:${SESSION_CARDS_PLACEMENT}`
  return (manifest?.collections ?? []).filter(isCard).slice(0, MAX_CARDS)
}

/** One that can't be read keeps its last answer, and without one it is as if it were not there. */
export async function readSessionCards(
  run: RemoteSyncRun,
  { invoke }: ResourceLink,
  host: RemoteResourceTarget,
  place: { sessionId: string; language: string },
  collections: readonly RemoteCollectionInfo[],
  known: readonly RemoteResourceContent[],
): Promise<{ cards: RemoteResourceContent[]; failure: unknown }> {
  let failure: unknown = null
  const read = async ({ id, resourceKind }: RemoteCollectionInfo) => {
    const ref = { collectionId: id, kind: resourceKind, id: place.sessionId }
    try {
      return await getRemoteResource(invoke, host, ref, place.language)
    } catch (error) {
      if (isNotFound(error)) return null
      if (!run.isStale()) failure = error
      return known.find((card) => card.ref.collectionId === id) ?? null
    }
  }
  const cards = await Promise.all(collections.map(read))
  return { cards: cards.filter((card) => card !== null), failure }
}

const controlsOf = ({ blocks }: RemoteResourceContent) =>
  blocks?.filter(({ primitive }) => primitive === 'session-controls') ?? []

export const isCardBusy = (card: RemoteResourceContent): boolean =>
  controlsOf(card).some(({ data }) => data?.busy === true)

/** Only what the computer itself says keeps the user from writing. */
export const sessionResourceInputBlocked = (cards: readonly RemoteResourceContent[]): boolean =>
  cards.some((card) => controlsOf(card).some(({ data }) => data?.input !== 'available'))

/** A card that can close the composer: what it said may be old once nobody has looked for a while. */
export const hasSessionControls = (cards: readonly RemoteResourceContent[]): boolean =>
  cards.some((card) => controlsOf(card).length > 0)
