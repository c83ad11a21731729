import { asRecord } from '@/lib/read-record'

/** Under these the chat service and the computers list groups of bots alike. */
export const BOT_GROUP_REMOTE_COLLECTION_ID = 'bot-groups'
export const BOT_GROUP_REMOTE_RESOURCE_KIND = 'bot-group'

/** Whether a computer's manifest offers groups of bots. */
export function hasBotGroupCollection(manifest: unknown): boolean {
  const collections = asRecord(manifest)?.collections
  const isBotGroups = (value: unknown) => {
    const { id, resourceKind } = asRecord(value) ?? {}
    return id === BOT_GROUP_REMOTE_COLLECTION_ID && resourceKind === BOT_GROUP_REMOTE_RESOURCE_KIND
  }
  return Array.isArray(collections) && collections.some(isBotGroups)
}
