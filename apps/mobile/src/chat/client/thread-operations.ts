/*
 * Completes a chat page with the messages its threads refer to: the originals of shared replies,
 * missing thread roots and a few recent replies for previews. `hydrateThreads` works in two waves,
 * because the previews also cover roots that the first wave has fetched. Both waves go through
 * `runAll`, which catches failures, so a failed read leaves a gap instead of failing the page.
 * Failures are remembered in `retries` across calls, and `threadRetryAt` tells the caller when
 * another call is worthwhile. The page passed in is not changed; the result is a copy.
 */
import { type ChatMessage, compareChatCursors } from 'tamber-shared/chat-records'
import { type Clock, systemClock } from '@/lib/clock'
import { readBotGroupThreadShareCard } from '../cards/thread-shares'
import type { ChatPage } from '../views/chat-page'
import { refusedStatus } from './chat-checks'
import type { ChatService } from './chat-service'

const AT_ONCE = 4
const PREVIEW_PAGE = 6
const PREVIEW_PAGES = 4
const SHOWN_REPLIES = 2
const SNAPSHOT_MESSAGES = 100
/**
 * The waits after the first four failures in a row: 5 seconds, 30 seconds, 2 minutes and 10
 * minutes. A fifth finds no entry here and waits for ever.
 */
const RETRY_MS = [5_000, 30_000, 120_000, 600_000]

/** What threads need besides the page itself: shared replies, the messages they hang on, and their newest answers. */
export function threadOperations({ history }: ChatService, clock: Clock = systemClock) {
  /** What failed is asked again later, and in the end no more. */
  const retries = new Map<string, { attempts: number; at: number }>()

  async function readMessage(roomId: string, id: string): Promise<ChatMessage | null> {
    try {
      return await history.message(roomId, id)
    } catch (error) {
      // Null is a settled answer: the message can't be had, and `runAll` counts that as success
      // and doesn't ask again. Errors that are thrown on lead to a retry.
      if ([403, 404, 410].includes(refusedStatus(error))) return null
      throw error
    }
  }

  async function readReplies(roomId: string, { id, replyCount = 0 }: ChatMessage): Promise<ChatMessage[]> {
    const replies: ChatMessage[] = []
    // Looks through at most 4 pages of 6 messages, so a thread with many deleted replies can't
    // keep it reading without end.
    for (let count = 0, before: string | undefined; count < PREVIEW_PAGES; count++) {
      const page = await history.page(roomId, { limit: PREVIEW_PAGE, threadRootId: id, before })
      replies.push(...page.filter(({ deleted, threadRootId }) => !deleted && threadRootId === id))
      const lowest = page.at(-1)?.seq
      // A page that is empty or doesn't reach below the last cursor would bring the same messages
      // again.
      const isStuck = !lowest || (before && compareChatCursors(lowest, before) >= 0)
      // One live reply is enough when `replyCount` is 1; with 7 it takes two. If the first six are
      // all deleted, the next page is read.
      if (replies.length >= Math.min(replyCount, SHOWN_REPLIES) || page.length < PREVIEW_PAGE || isStuck) break
      before = lowest
    }
    return replies
  }

  return {
    async hydrateThreads(roomId: string, page: ChatPage): Promise<ChatPage> {
      const { messages, snapshot, threadRootId } = page
      // The page's messages come last, so they win over snapshot messages with the same id.
      const known = new Map([...snapshot.messages, ...messages].map((message) => [message.id, message]))
      // A null entry stands for a message that can't be had, a missing one for a read that failed
      // or still waits.
      const sources: Record<string, ChatMessage | null> = {}
      const roots: Record<string, ChatMessage | null> = {}
      const previews: ChatMessage[] = []
      let retryAt = Number.POSITIVE_INFINITY

      async function runAll(items: ReadonlyMap<string, () => Promise<void>>): Promise<void> {
        const waiting = [...items]
        const runOne = async (name: string, work: () => Promise<void>) => {
          const key = `${roomId}:${name}`
          const { attempts, at } = retries.get(key) ?? { attempts: 0, at: 0 }
          // A read whose time hasn't come is skipped, but its time still counts for `retryAt`. One
          // that was given up has an infinite time and changes nothing.
          retryAt = at > clock.now() ? Math.min(retryAt, at) : retryAt
          if (at > clock.now()) return
          try {
            await work()
            retries.delete(key)
          } catch {
            const delay = RETRY_MS[attempts] ?? Number.POSITIVE_INFINITY
            retries.set(key, { attempts: attempts + 1, at: clock.now() + delay })
            retryAt = Math.min(retryAt, clock.now() + delay)
          }
        }
        // The runners take from one shared list. `shift` runs without a pause in between, so no
        // two get the same item.
        const runNext = async () => {
          for (let next = waiting.shift(); next; next = waiting.shift()) await runOne(...next)
        }
        await Promise.all(Array.from({ length: AT_ONCE }, runNext))
      }

      const reads = new Map<string, () => Promise<void>>()
      // The name is also the map key, so two shares of one reply cause a single read, while the
      // same message as source and as root stays apart.
      const need = (kind: string, id: string, into: Record<string, ChatMessage | null>) =>
        reads.set(`${kind}:${id}`, async () => {
          into[id] = await readMessage(roomId, id)
        })
      const shares = messages.flatMap((message) => readBotGroupThreadShareCard(message) ?? [])
      for (const { messageId } of shares) {
        const source = known.get(messageId)
        if (source) sources[messageId] = source
        else need('source', messageId, sources)
      }
      const rootIds = [...known.values(), ...shares].flatMap((one) => one.threadRootId ?? [])
      for (const id of new Set(rootIds)) if (!known.has(id)) need('root', id, roots)
      await runAll(reads)

      const previewReads = new Map<string, () => Promise<void>>()
      // A snapshot with fewer than 100 messages is taken to hold the replies already, so no
      // previews are read for it.
      const isTold = snapshot.messages.length < SNAPSHOT_MESSAGES
      for (const root of threadRootId || isTold ? [] : [...messages, ...Object.values(roots)]) {
        if (!root?.replyCount || root.threadRootId || root.deleted) continue
        const isOwn = (message: ChatMessage) => message.threadRootId === root.id && !message.deleted
        // With `replyCount` 5, one live reply in the snapshot leads to a read and two make it
        // needless.
        if (snapshot.messages.filter(isOwn).length >= Math.min(root.replyCount, SHOWN_REPLIES)) continue
        previewReads.set(`preview:${root.id}`, async () => void previews.push(...(await readReplies(roomId, root))))
      }
      await runAll(previewReads)
      return {
        ...page,
        ...{ threadSources: sources, threadRoots: roots, previewMessages: previews },
        ...(Number.isFinite(retryAt) && { threadRetryAt: retryAt }),
      }
    },
  }
}
