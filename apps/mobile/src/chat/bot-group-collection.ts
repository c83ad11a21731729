/*
 * Picks groups of bots out of general remote data: a manifest, resource links, collection rows and
 * the effects of an action. A group is recognised by its collection id and resource kind together;
 * one of them alone isn't enough. The search builds on the member links, so a group is also found
 * by the name of a bot in it.
 */
import { asRecord } from '@/lib/read-record'
import { resourcesLedTo } from '@/resources/action-effects'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import type { RemoteResource } from '@/resources/remote-resource'
import { resolveRemoteText } from '@/resources/remote-text'

/** Under these the chat service and the computers list groups of bots alike. */
export const BOT_GROUP_REMOTE_COLLECTION_ID = 'bot-groups'
export const BOT_GROUP_REMOTE_RESOURCE_KIND = 'bot-group'

/** Whether a computer's manifest offers groups of bots. */
export function hasBotGroupCollection(manifest: unknown): boolean {
  // The manifest is unknown data, so each level is read as a record first, and a missing or
  // differently shaped list counts as no.
  const collections = asRecord(manifest)?.collections
  const isBotGroups = (value: unknown) => {
    const { id, resourceKind } = asRecord(value) ?? {}
    return id === BOT_GROUP_REMOTE_COLLECTION_ID && resourceKind === BOT_GROUP_REMOTE_RESOURCE_KIND
  }
  return Array.isArray(collections) && collections.some(isBotGroups)
}

export const BOT_GROUP_TEAMMATES_COLLECTION_ID = 'teammates'
export const BOT_GROUP_MEMBER_LINK_REL = 'member'

/** The bots that a group's line names, each once. */
export function botGroupMemberLinks(
  { links }: Pick<RemoteResource, 'links'>,
  locale: string,
): { botId: string; label: string }[] {
  // The map keeps the order of the links and the first label of each bot: b1 "Ada", b2 "Bo", b1
  // "Eve" gives Ada and Bo.
  const members = new Map<string, string>()
  for (const { rel, label, target } of links) {
    if (rel !== BOT_GROUP_MEMBER_LINK_REL || target.kind !== 'resource') continue
    const { collectionId, kind, id } = target.ref
    const isBot = collectionId === BOT_GROUP_TEAMMATES_COLLECTION_ID && kind === 'bot'
    if (isBot && !members.has(id)) members.set(id, resolveRemoteText(label, locale))
  }
  return Array.from(members, ([botId, label]) => ({ botId, label }))
}

/** The groups that a search finds, the one with the latest word first. */
export function orderedBotGroups<Row extends RemoteCollectionRow>(
  rows: readonly Row[],
  query: string,
  locale: string,
): Row[] {
  // Query and texts go through the same folding, so a full-width "ＡＢ" finds "ab". An empty query
  // is contained in every text and keeps all groups.
  const normal = (text: string) => text.normalize('NFKC').toLocaleLowerCase(locale)
  const wanted = normal(query.trim())
  const found = new Map<string, Row>()
  for (const row of rows) {
    const { ref, display } = row.item
    if (ref.collectionId !== BOT_GROUP_REMOTE_COLLECTION_ID || ref.kind !== BOT_GROUP_REMOTE_RESOURCE_KIND) continue
    const texts = [display.title, display.subtitle].map((text) => resolveRemoteText(text, locale))
    const labels = botGroupMemberLinks(row.item, locale).map(({ label }) => label)
    // The line break keeps a query from matching across two texts: "Ann" and "Ada" aren't found by
    // "nad". The key holds the device as well, so equal group ids on two computers stay apart,
    // while a repeated pair keeps its later row.
    if (normal([...texts, ...labels].join('\n')).includes(wanted))
      found.set(JSON.stringify([row.host.deviceId, ref.id]), row)
  }
  // A group without a timestamp counts as 0 and comes after those with a positive one. Equal times
  // keep the order in which the groups were found.
  const timeOf = ({ item }: Row) => item.display.timestamp ?? 0
  return [...found.values()].sort((a, b) => timeOf(b) - timeOf(a))
}

/** The group that "create" has made. */
export const createdBotGroupId = (effects: unknown): string | null =>
  resourcesLedTo(effects).find(
    ({ collectionId, kind }) =>
      collectionId === BOT_GROUP_REMOTE_COLLECTION_ID && kind === BOT_GROUP_REMOTE_RESOURCE_KIND,
  )?.id ?? null
