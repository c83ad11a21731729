/*
 * Gives the group screen one GroupMask together with its current view. With a deviceId the mask
 * speaks to the group's computer through the chat, otherwise to the chat service through the
 * account's client. It loads when the screen comes into focus, when the newest message that
 * concerns the user changes, and when the app becomes active. A change of group, chat or account
 * makes a new mask and ends the old one.
 */
import { useIsFocused } from 'expo-router'
import { useEffect, useMemo } from 'react'
import { asRecord } from '@/lib/read-record'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { randomUuid } from '@/platform/device/crypto'
import type { ChatAccount } from '../client/chat-account'
import { useChatClient } from '../client/use-chat-client'
import { useGroup, useGroupScreen } from '../group-screen/group-screen-context'
import { GroupMask, type MaskHost } from './group-mask'

/** Who answers for the user in the open group; followed while its own talk is before them. */
export function useGroupPersonalMask() {
  const { place, chat } = useGroupScreen()
  const account = useChatClient()
  const { deviceId, groupId, threadRootId } = place
  const isSupported = useGroup((group) => group.supportsPersonalMask === true) && !threadRootId
  // Only an id comes out, so messages that don't concern the user leave the effect below alone.
  // While the user is not among the members, only messages with a mask attribution count.
  const latestCall = useGroup(({ messages, members }) => {
    const self = members.find(({ isSelf }) => isSelf)?.botId
    const concerns = messages.findLast(
      ({ mentions, maskAttribution }) => maskAttribution || (self && mentions.botIds.includes(self)),
    )
    return concerns?.id
  })
  const mask = useMemo(() => {
    const act = async (action: string, input?: object) => asRecord((await chat.get().act(action, { ...input })).result)
    // For 'mask' the state lies one level down in the result, while for 'mask-mentions' the result
    // is the page itself.
    const onComputer: MaskHost = {
      state: async () => (await act('mask'))?.state,
      act: async (action) => (await act('mask', { action }))?.state,
      mentions: (before, readIds) =>
        act('mask-mentions', { ...(before && { before }), ...(readIds.length > 0 && { readIds }) }),
      isCurrent: () => true,
    }
    return new GroupMask(deviceId ? onComputer : maskAtService(account, groupId))
  }, [account, chat, deviceId, groupId])
  // An ended mask lets answers that are still on their way change neither its state nor its
  // mentions.
  useEffect(() => () => mask.end(), [mask])
  const isFollowed = useIsFocused() && isSupported
  // biome-ignore lint/correctness/useExhaustiveDependencies: another message for the user may be missed or answered
  useEffect(() => {
    if (!isFollowed) return undefined
    const load = () => {
      if (appState.get() === 'active') void mask.load()
    }
    // The subscription only reports changes, so the first load is started by hand.
    load()
    return appState.subscribe(load)
  }, [mask, isFollowed, latestCall])
  const view = useStore(mask.view)
  return useMemo(() => ({ mask, ...view, isSupported }), [mask, view, isSupported])
}
export type PersonalMask = ReturnType<typeof useGroupPersonalMask>

/** What was asked for and not answered is asked for as the same thing again. */
function maskAtService({ client, current }: ChatAccount, groupId: string): MaskHost {
  const operations = new Map<string, string>()
  const once = async <Answer>(what: unknown, run: (operationId: string) => Promise<Answer>): Promise<Answer> => {
    const key = JSON.stringify(what)
    const operationId = operations.get(key) ?? randomUuid()
    operations.set(key, operationId)
    const answer = await run(operationId)
    // Reached only after an answer. A failed run leaves its id in the map, so the same request
    // tried again carries the same operation id.
    operations.delete(key)
    return answer
  }
  return {
    state: () => client.mask(groupId),
    act: (action) => once(action, (operationId) => client.actMask(groupId, action, operationId)),
    // The key is a list such as ["m5"], while that of an action is an object, so the two can't
    // meet in the shared map.
    mentions: (before, readIds) =>
      once(readIds, (operationId) => client.maskMentions(groupId, before, readIds, operationId)),
    isCurrent: current,
  }
}
