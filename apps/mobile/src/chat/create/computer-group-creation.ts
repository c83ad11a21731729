/*
 * Creates a bot group on a remote computer and copes with answers that get lost on the way.
 * `create` lists the groups before it sends the action, and `open` remembers that list until the
 * outcome is known. This memory lives in the instance, so a retry has to go through the same
 * object. `groupKey` decides whether a listed group is the wanted one, and `isOutcomeOpen` whether
 * an error leaves the question open.
 */
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { asRecord } from '@/lib/read-record'
import { normalizeRemoteCollectionItems, type RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { invokeRemoteResourceAction, listRemoteCollection } from '@/resources/remote-resource-client'
import { resolveRemoteText } from '@/resources/remote-text'
import { BOT_GROUP_REMOTE_COLLECTION_ID, botGroupMemberLinks, createdBotGroupId } from '../bot-group-collection'
import { type BotGroupErrorCode, botGroupErrorCode } from '../records/group-errors'

interface Wanted {
  name: string
  botIds: readonly string[]
}
interface Options {
  host: RemoteResourceTarget
  openLink(deviceId: string): Promise<unknown>
  invoke: DeviceInvoke
  locale: string
}

/** Makes a group on a computer, and never twice: after a lost answer it first looks whether the group is there. */
export class ComputerGroupCreation {
  /** The groups before a creation whose end nobody knows. */
  private open: { wanted: string; before: ReadonlySet<string> } | null = null

  private readonly options: Options

  constructor(options: Options) {
    this.options = options
  }

  async create(wanted: Wanted): Promise<string> {
    const { host, openLink, invoke, locale } = this.options
    await openLink(host.deviceId)
    const key = groupKey(wanted)
    // Must come before the action: the list serves both to find an earlier result and as the
    // snapshot for this attempt. If it fails, nothing is sent and `open` stays as it was.
    const groups = await this.groups()
    if (this.open?.wanted === key) {
      const { before } = this.open
      // The key alone is not enough, since an older group may have the same name and bots. With g1
      // in `before` and g1 and g2 listed now, g2 is the one.
      const made = groups.find((group) => !before.has(group.id) && group.key === key)
      if (made) {
        this.open = null
        return made.id
      }
    }
    // A retry of the same wish keeps its first snapshot, so a group that turns up late from any of
    // the attempts still counts as new. A different wish replaces it, and the earlier one is
    // forgotten.
    if (this.open?.wanted !== key) this.open = { wanted: key, before: new Set(groups.map(({ id }) => id)) }
    const input = { name: wanted.name, botIds: wanted.botIds }
    const action = { collectionId: BOT_GROUP_REMOTE_COLLECTION_ID, actionId: 'create', input }
    const reply = await invokeRemoteResourceAction(invoke, host, action, locale).catch((error: unknown) => {
      // The computer has refused: there is nothing to look for.
      if (!isOutcomeOpen(error)) this.open = null
      throw error
    })
    const id = createdBotGroupId(asRecord(reply)?.effects)
    // `open` is kept on purpose: the action went through without an id, so the next attempt looks
    // for the group first.
    if (!id) throw new Error('Creation receipt missing')
    this.open = null
    return id
  }

  private async groups(): Promise<{ id: string; key: string }[]> {
    const { host, invoke, locale } = this.options
    const reply = await listRemoteCollection(invoke, host, BOT_GROUP_REMOTE_COLLECTION_ID, locale)
    return normalizeRemoteCollectionItems(reply, BOT_GROUP_REMOTE_COLLECTION_ID).map((item) => {
      const bots = botGroupMemberLinks(item, locale).map(({ botId }) => botId)
      return { id: item.ref.id, key: groupKey({ name: resolveRemoteText(item.display.title, locale), botIds: bots }) }
    })
  }
}

/**
 * The order in which bots were chosen does not matter: ["moss", "fern"] and ["fern", "moss"] give
 * one key. The ids are copied before sorting because the caller's array must not change.
 */
const groupKey = ({ name, botIds }: Wanted): string => JSON.stringify([name, [...botIds].sort()])

const REFUSALS: readonly unknown[] = [
  'PERMISSION_DENIED',
  'MEMBER_LIMIT',
  'MEMBER_UNAVAILABLE',
  'NOT_FOUND',
  'INVALID_PARAMS',
] satisfies BotGroupErrorCode[]
/**
 * An error with a code outside the list, such as a timeout, counts as open, because the group may
 * have been made all the same.
 */
const isOutcomeOpen = (error: unknown): boolean => !REFUSALS.includes(botGroupErrorCode(error))
