/*
 * Lists, reads and changes the records of sessions, and reports which are active. Reads come from
 * the store, changes go through `sessions.patch` with a new updatedAt, and marks of activity are
 * kept apart in `activities`. Deleting is a change of status here.
 */
import { HOST, SESSION_LIST_LIMIT } from 'tamber-shared/channels'
import type { SessionPatch } from 'tamber-shared/records'
import { UNNAMED_TITLE } from '../data/sessions.ts'
import { invalidRequest } from '../refusal.ts'
import { fields, knownSession, oneOf, text, texts, wholeNumber } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

const MAX_LIST = 1_000
const MAX_TITLE = 128

export const sessionChannels: ChannelGroup = (desktop) => {
  const { store, sessions, agents, activities } = desktop
  return [
    serve('local-db:sessions:list', ([limit, status, options]) => {
      const most = limit === undefined ? SESSION_LIST_LIMIT : wholeNumber(limit, 'limit', 1, MAX_LIST)
      const wanted = oneOf(status ?? 'active', 'status', ['active', 'archived', 'all'])
      const found = store.sessions().filter((session) => wanted === 'all' || session.status === wanted)
      const withPinned = options === undefined || fields(options).includePinned !== false
      // Pinned sessions beyond the limit are added at the end, so the list can be longer than
      // asked: with a limit of 2 and the fourth session pinned, three come back. This applies
      // unless includePinned is false.
      return [...found.slice(0, most), ...found.slice(most).filter((session) => withPinned && session.pinnedAt)]
    }),
    serve(HOST.getSession, ([id]) => knownSession(desktop, id)),
    serve('local-db:sessions:get-many', ([ids]) =>
      texts(ids, 'ids')
        .map((id) => store.session(id))
        .filter((session) => session !== null && session.status !== 'deleted'),
    ),
    serve('local-db:sessions:patch-meta', ([id, change]) => {
      const { id: sessionId } = knownSession(desktop, id)
      // Read before anything is done, so a refused patch neither stops an agent nor clears a mark.
      const patch = readMeta(change)
      // Not awaited: the record is patched without waiting for the agent to stop.
      if (patch.status === 'deleted') void agents.stop(sessionId)
      if (patch.status && patch.status !== 'active') activities.mark(sessionId, null)
      return sessions.patch(sessionId, { ...patch, updatedAt: store.time() })
    }),
    serve('tamber:list-active', () => ({
      format: 'active-sessions-v2',
      sessions: activities.snapshot((sessionId) => agents.isRunning(sessionId)),
    })),
    serve(HOST.clearSessionAttention, ([id]) => activities.see(knownSession(desktop, id).id)),
    serve(HOST.regenerateSessionTitle, ([id]) => {
      const { id: sessionId } = knownSession(desktop, id)
      const first = store.messages(sessionId).map(({ role, content }) => (role === 'user' ? content : null))
      // Content is either an object with text or the words themselves. The first user message that
      // isn't empty counts.
      const words = first.map((content) => (content as { text?: string } | null)?.text ?? content).find(Boolean)
      // "Fix the login. Then test it" becomes "Fix the login".
      const title = String(words ?? UNNAMED_TITLE).split(/[.?!\n]/)[0] ?? UNNAMED_TITLE
      sessions.patch(sessionId, { title: title.slice(0, MAX_TITLE), updatedAt: store.time() })
    }),
  ]
}

function readMeta(change: unknown): SessionPatch {
  const { status, title, pinnedAt, ...others } = fields(change, 'The patch')
  const [unknown] = Object.keys(others)
  // A field that is not known is refused by name instead of being dropped, so the phone can't take
  // it for saved.
  if (unknown) throw invalidRequest(`${unknown} can't be changed here`)
  const isTime = typeof pinnedAt === 'string' && !Number.isNaN(Date.parse(pinnedAt))
  // Null unpins, undefined leaves the pin as it is, and anything else must be a string that parses
  // as a date.
  if (pinnedAt !== undefined && pinnedAt !== null && !isTime) throw invalidRequest('pinnedAt must be a time or null')
  return {
    ...(status !== undefined && { status: oneOf(status, 'status', ['active', 'archived', 'deleted']) }),
    ...(title !== undefined && { title: text(title, 'title', MAX_TITLE).trim() }),
    ...(pinnedAt !== undefined && { pinnedAt }),
  }
}
