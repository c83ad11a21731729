/*
 * Answers three calls about a teammate: its sessions with their roles, a summary of its threads,
 * and the session of one thread, created on first use. Both thread calls start with `readRoot`,
 * which ties the request to the teammate's present conversation. The list of threads lives on the
 * teammate, while their messages live in the store's sessions, so creating a thread writes to
 * both, the session first because its id goes into the list.
 */
import { textOf } from '../data/sessions.ts'
import type { StoredMessage } from '../data/store.ts'
import { findTeammate, noteOnTeammate, type Teammate } from '../data/teammates.ts'
import { unknownId } from '../refusal.ts'
import { fields, text } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

const MAX_TITLE = 60
/** What people read as an answer, not what was said beside the work. */
const isReply = (row: StoredMessage) => Boolean(textOf(row)?.trim()) && row.agentMeta?.assistantPhase !== 'commentary'

/** The conversations of this computer's helpers: the present one, earlier ones, and threads on single messages. */
export const botChannels: ChannelGroup = ({ store, sessions }) => {
  const find = (id: unknown): Teammate => {
    const mate = findTeammate(store, id)
    if (!mate) throw unknownId('bot')
    return mate
  }
  const readRoot = (question: unknown) => {
    const { botId, rootSessionId, ...more } = fields(question)
    const mate = find(botId)
    // Only the present conversation can hold threads here; the id of an earlier one is refused as
    // unknown.
    if (rootSessionId !== mate.sessionId) throw unknownId('conversation')
    return { mate, rootSessionId: mate.sessionId, more }
  }
  return [
    serve('local-db:bots:get', ([id]) => {
      const { name, sessionId, earlier = [], threads = [] } = find(id)
      const roles = [
        { id: sessionId, role: 'canonical' },
        ...earlier.map((one) => ({ id: one, role: 'history' })),
        ...threads.map(({ sessionId: own, ...threadRoot }) => ({ id: own, role: 'thread', threadRoot })),
      ]
      // Roles whose session the store does not have are dropped, so the main one can be absent
      // here while `canonicalSessionId` still names it.
      const known = roles.flatMap((role) => {
        const session = store.session(role.id)
        return session ? [{ ...role, status: session.status, title: session.title }] : []
      })
      return { id, name, dmThreadsSupported: true, canonicalSessionId: sessionId, sessions: known }
    }),
    serve('local-db:bots:dm-thread:list', ([question]) => {
      const { mate, rootSessionId } = readRoot(question)
      return (mate.threads ?? [])
        .filter((thread) => thread.rootSessionId === rootSessionId)
        .map(({ sessionId, rootClientId }) => {
          const replies = store.messages(sessionId).filter(isReply)
          // Without a reply the date is NaN, which is falsy, and the answer then has no
          // `lastReplyAt`.
          const lastReplyAt = Date.parse(replies.at(-1)?.createdAt ?? '')
          return { rootClientId, replyCount: replies.length, ...(lastReplyAt && { lastReplyAt }) }
        })
    }),
    serve('local-db:bots:dm-thread:ensure', ([question]) => {
      const { mate, rootSessionId, more } = readRoot(question)
      const rootClientId = text(more.rootClientId, 'rootClientId')
      // Asking again for the same message gives the same session. This comes before the checks on
      // the root, so a known thread still opens when its root message cannot be found.
      const known = mate.threads?.find((thread) => thread.rootClientId === rootClientId)
      if (known) return { ok: true, sessionId: known.sessionId }
      const root = store.session(rootSessionId)
      // The message may be named by its client id or by its stored id.
      const isRoot = store.messages(rootSessionId).some((row) => [row.clientId, row.id].includes(rootClientId))
      if (!root || !isRoot) throw unknownId('message')
      const { workspaceKind, projectDir, workingDir } = root
      // Anything but a text counts as no title, and the teammate's name stands in for it below.
      const title = typeof more.title === 'string' ? more.title.slice(0, MAX_TITLE) : ''
      const companion = { id: mate.id, name: mate.name, role: 'conversation' }
      const place = { workspaceKind, projectDir, workingDir }
      const { id: sessionId } = sessions.create({ ...place, title: title || mate.name, source: 'bot', companion })
      const thread = { sessionId, rootSessionId, rootClientId }
      // The whole list is passed, old threads included. Nothing is awaited between reading `mate`
      // and this write, so no other call can add a thread in between that would be lost.
      noteOnTeammate(store, mate.id, { threads: [...(mate.threads ?? []), thread] })
      return { ok: true, sessionId }
    }),
  ]
}
