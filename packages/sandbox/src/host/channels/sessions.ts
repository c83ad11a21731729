/*
 * Gives phones the list of sessions and lets them read, create and change single ones. Reads go to
 * the store, while creating and patching go through desktop.sessions. The activity of a session is
 * not taken from its record but worked out at each request from the running agents and the pending
 * interactions.
 */
import type { SessionRecord } from 'tamber-shared/records'
import { fields, knownSession, text, texts, wholeNumber } from '../arguments.ts'
import type { ChannelGroup } from '../channel.ts'
import { invalidRequest } from '../refusal.ts'

/**
 * A change with any other key is refused whole, so a phone cannot set fields such as the id or the
 * working folder.
 */
const PATCHABLE = new Set(['status', 'title', 'pinnedAt'])
/**
 * The values that a patch may set. A listing also takes 'all', which is no status of a session.
 */
const STATUSES = new Set(['active', 'archived', 'deleted'])

export const sessionChannels: ChannelGroup = (desktop) => ({
  'local-db:sessions:list': ([limit, status, options]) => {
    const most = limit === undefined ? 200 : wholeNumber(limit, 'limit', 1, 1_000)
    const wanted = status === undefined ? 'active' : status
    // Unless a status is named, active sessions are listed; 'all' includes the deleted ones.
    const sessions = desktop.store.sessions().filter((session) => wanted === 'all' || session.status === wanted)
    const first = sessions.slice(0, most)
    if (options !== undefined && fields(options).includePinned === false) return first
    // Pinned sessions beyond the cut are added at the end, so the answer can exceed the limit.
    // With a limit of 2 and sessions A, B, C, D of which D is pinned, the answer is A, B, D.
    // Searching just the rest avoids listing a pinned session twice.
    return [...first, ...sessions.slice(most).filter((session) => session.pinnedAt)]
  },
  'local-db:sessions:get': ([id]) => knownSession(desktop, id),
  'local-db:sessions:get-many': ([ids]) => {
    const known = texts(ids, 'ids').map((id) => desktop.store.session(id))
    // Unknown and deleted ids drop out without an error, so the answer can be shorter than the
    // list of ids and cannot be matched by position.
    return known.filter((session) => session !== null && session.status !== 'deleted')
  },
  'local-db:sessions:patch-meta': ([id, change]) => {
    const session = knownSession(desktop, id)
    const patch = fields(change, 'patch')
    // All checks come before the patch, so a change with one bad field alters nothing.
    if (Object.keys(patch).some((key) => !PATCHABLE.has(key))) throw invalidRequest('Only status, title and pinnedAt')
    if (patch.status !== undefined && !STATUSES.has(patch.status as string)) throw invalidRequest('Unknown status')
    if (patch.title !== undefined) text(patch.title, 'title')
    // updatedAt is set by the store's time; as it is not patchable, the phone cannot supply its
    // own.
    return desktop.sessions.patch(session.id, { ...patch, updatedAt: desktop.store.time() } as Partial<SessionRecord>)
  },
  'tamber:list-active': () => ({
    format: 'active-sessions-v2',
    sessions: desktop.store.sessions().map(({ id }) => {
      const isTurnRunning = desktop.agents.isRunning(id)
      const waits = desktop.interactions.pending(id).length > 0
      // Waiting outranks running: an agent in the middle of a turn that has asked something shows
      // as 'needs-interaction', while isTurnRunning stays true.
      const activityPhase = waits ? 'needs-interaction' : isTurnRunning ? 'running' : 'idle'
      return { sessionId: id, isTurnRunning, activityPhase, activityAttention: waits }
    }),
  }),
  'tamber:create-session': ([request]) => {
    const { id, sessionId, workingDir, title, agentKind, model, providerId, effort, permissionMode, fastMode } =
      fields(request)
    // id takes precedence over sessionId where both are sent.
    const wanted = id ?? sessionId
    const known = typeof wanted === 'string' ? desktop.store.session(wanted) : null
    const chosen = { agentKind, model, providerId, effort, permissionMode, fastMode, title }
    // A known id returns the existing session unchanged, whatever else was requested, so repeating
    // the request makes no second one. Otherwise the new session takes the wanted id, and fields
    // that were not sent are left out instead of being passed as undefined.
    const session =
      known ??
      desktop.sessions.create({
        ...(typeof wanted === 'string' && { id: wanted }),
        ...Object.fromEntries(Object.entries(chosen).filter(([, value]) => value !== undefined)),
        workingDir: typeof workingDir === 'string' && workingDir ? workingDir : desktop.options.workFolder,
      })
    return { sessionId: session.id, workingDir: session.workingDir }
  },
  'notification:clear-session-attention': ([id]) => {
    const { id: sessionId } = knownSession(desktop, id)
    // Only tells the phones; the handler writes nothing to the store.
    desktop.push('local-db:sessions:activity', { sessionId, phase: 'completed', attention: false })
  },
})
