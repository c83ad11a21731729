/*
 * Keeps in memory, for each task, who is looking at it, which cards ask for its archiving and
 * whether the user has written since. The state is worked out from these: pending needs a viewer
 * and a card, and a new user message turns it into cancelled. Changes and archive requests go out
 * to listeners; nothing here archives by itself. A helper finds the message id that such a
 * comparison needs.
 */
import type { MessageRow } from 'tamber-shared/records'
import { Listeners } from '@/lib/listeners'
import { asRecord, readName } from '@/lib/read-record'
import { isHookSchedulerOrigin, readMessageSourcePlugin } from '../presentation/messages/message-source'

export type TaskArchiveState = 'inactive' | 'pending' | 'cancelled'

/**
 * The cancelled flag lasts until the last card withdraws; adding another card does not lift it.
 */
interface Task {
  viewers: number
  cards: Set<string>
  /** The user's last message when the first card asked; undefined until one is noted. */
  baseline?: string | null
  /**
   * Noted even while no card asks, so that the first card has a baseline to start from.
   */
  lastMessage?: string | null
  seen: boolean
  cancelled: boolean
}

/** Cards may ask that their task goes into the archive once the user has seen the result and left. */
export function createWispCardTaskAutoArchive() {
  const tasks = new Map<string, Task>()
  const requests = new Listeners<[sessionId: string]>()
  const changes = new Listeners<[sessionId: string]>()

  function taskOf(key: string): Task {
    const task = tasks.get(key) ?? { viewers: 0, cards: new Set<string>(), seen: false, cancelled: false }
    tasks.set(key, task)
    return task
  }
  function getState(key: string): TaskArchiveState {
    const task = tasks.get(key)
    // Without a viewer even a cancelled task reads as inactive, though its flags are kept.
    if (!task || task.viewers === 0 || task.cards.size === 0) return 'inactive'
    return task.cancelled ? 'cancelled' : 'pending'
  }
  const isPending = (key: string) => getState(key) === 'pending'
  function cancel(key: string): void {
    const task = taskOf(key)
    const isNews = !task.cancelled
    Object.assign(task, { seen: false, cancelled: true })
    // Listeners hear only of the first cancel; repeats change nothing they could show.
    if (isNews) changes.emit(key)
  }
  return {
    getState,
    isPending,
    cancel,
    cancelPending: (key: string) => {
      if (isPending(key)) cancel(key)
    },
    /** Somebody looks at the task until the returned function is called. */
    enable(key: string): () => void {
      // Counted, so one viewer leaving does not end the task for another.
      taskOf(key).viewers += 1
      changes.emit(key)
      return () => {
        taskOf(key).viewers -= 1
        changes.emit(key)
      }
    },
    setArmed(key: string, cardId: string, armed: boolean): void {
      const task = taskOf(key)
      const before = task.cards.size
      if (armed) task.cards.add(cardId)
      else task.cards.delete(cardId)
      const after = task.cards.size
      // Only the steps between no card and some card matter. From 0 to 1 the baseline is set, from
      // 1 to 2 nothing is emitted, and from 1 to 0 the round is reset.
      if (before === 0 && after > 0) task.baseline = task.lastMessage
      else if (before > 0 && after === 0) Object.assign(task, { seen: false, cancelled: false, baseline: undefined })
      else return
      changes.emit(key)
    },
    armedCards: (key: string): string[] => [...(tasks.get(key)?.cards ?? [])],
    /** Whoever writes on is not done with the task. */
    noteUserMessage(key: string, clientId: string | null): void {
      const task = taskOf(key)
      task.lastMessage = clientId
      if (task.cards.size === 0) return
      // With no baseline yet, the first noted message becomes it. After that, m1 noted again is
      // harmless, while m2 cancels.
      if (task.baseline === undefined) task.baseline = clientId
      else if (task.baseline !== clientId) cancel(key)
    },
    markSeen(key: string): void {
      if (isPending(key)) taskOf(key).seen = true
    },
    // Reads the mark and clears it, so it counts once. It must be taken before the last viewer is
    // released, because without viewers the task is no longer pending.
    takeSeen(key: string): boolean {
      const task = taskOf(key)
      const wasSeen = task.seen
      task.seen = false
      return wasSeen && isPending(key)
    },
    requestArchive: (key: string): void => requests.emit(key),
    onArchiveRequest: (listener: (sessionId: string) => void): (() => void) => requests.add(listener),
    onChange: (listener: (sessionId: string) => void): (() => void) => changes.add(listener),
  }
}
export const taskAutoArchive = createWispCardTaskAutoArchive()

/** The last message that a person wrote into the conversation themselves. */
export function lastUserAuthoredClientId(messages: readonly MessageRow[]): string | null {
  // Searches from the end. Messages from plugins, forwarded ones, automatic resumes and those
  // under a parent tool call are passed over, though their role is user.
  const own = messages.findLast(({ role, agentMeta }) => {
    const meta = asRecord(agentMeta)
    const isForwarded = meta?.origin != null && !isHookSchedulerOrigin(meta.origin)
    // The id may come under either spelling; a blank one counts as none.
    const isSubagents = readName(meta?.parentToolUseId ?? meta?.parent_tool_use_id)?.trim()
    return (
      role === 'user' && !readMessageSourcePlugin(meta) && !isForwarded && meta?.autoResume !== true && !isSubagents
    )
  })
  return own?.clientId ?? null
}
