import { createContext, useContext, useLayoutEffect, useState } from 'react'
import type { BotGroupChatData, BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import type { UnknownRecord } from '@/lib/read-record'
import { createStore, type ReadableStore, type Store } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import type { BotGroupMentionContext } from '../conversation/group-mentions'
import type { IdentityFor } from '../faces/group-identities'
import type { BotGroupChat } from '../server-group/bot-group-chat'

export interface GroupPlace {
  /** The computer on which the group lives; empty for one of the chat service. */
  deviceId: string
  deviceName: string
  groupId: string
  /** Empty for the talk of the whole group. */
  threadRootId: string
}

/** What the rows of a group share. It stays the same record while messages come and go: a row follows what it shows. */
export interface GroupScreenState {
  place: GroupPlace
  group: ReadableStore<BotGroupChatData>
  chat: ReadableStore<BotGroupChat>
  identityFor: IdentityFor
  mentionContext: BotGroupMentionContext
  /** The message that the next one answers. */
  quoted: Store<BotGroupMessage | null>
  /** Names this talk where messages are ticked for a picture. */
  shareScope: string
  /** A picture is being made of them. */
  isSharing: Store<boolean>
  /** The plan command that is on its way, without its "plan-". */
  planCommand: ReadableStore<string | null>
  runPlanCommand(command: string, planId: string, input?: UnknownRecord): Promise<void>
  /** Brings a message of this lane before the reader. */
  locate(messageId: string): void
  openThread(rootId: string, messageId?: string): void
  report(error: unknown, fallbackKey: string): void
}

export const GroupScreenContext = createContext<GroupScreenState | null>(null)

export function useGroupScreen(): GroupScreenState {
  const screen = useContext(GroupScreenContext)
  if (!screen) throw new Error('A part of a group needs its screen around it')
  return screen
}
export const useGroup = <Part>(select: (group: BotGroupChatData) => Part): Part =>
  useStore(useGroupScreen().group, select)
export const useGroupChat = <Part>(select: (chat: BotGroupChat) => Part): Part =>
  useStore(useGroupScreen().chat, select)

/** The value of this drawing, for those who follow it without being drawn by it. */
export function useFollowable<Value>(value: Value): ReadableStore<Value> {
  const [store] = useState(() => createStore(value))
  useLayoutEffect(() => store.set(() => value), [store, value])
  return store
}
