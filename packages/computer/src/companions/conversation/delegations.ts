/*
 * Carries a task from one companion to another and brings its end back. `handOver` creates a
 * session for the work, stores a record as 'running' and sets the agent going. `noticeDelegation`
 * catches the moment that session stops, `settleDelegations` finds records whose agent no longer
 * runs, and both end in `report`. That function reads the outcome from the session's messages,
 * stores it and writes it into the conversation that asked. The status 'running' marks what is
 * still to be reported.
 */
import type { BotCollaborationMeta, BotDelegationResult } from 'tamber-shared/bot-groups/collaboration-meta'
import { isRecord } from 'tamber-shared/is-record'
import { text } from '../../channels/arguments.ts'
import { type ChannelGroup, serve } from '../../channels/channel.ts'
import { textOf } from '../../data/sessions.ts'
import { findTeammate, type Teammate } from '../../data/teammates.ts'
import type { Desktop } from '../../desktop.ts'
import { join } from '../../paths.ts'
import { writeBetween } from '../between/messages-between.ts'

/** A task that one companion has handed to another. */
interface Delegation {
  id: string
  requestingBotId: string
  workerBotId: string
  status: 'running' | BotDelegationResult['status']
  title: string
  /**
   * The conversation that handed the work over; both the request and the result are written here.
   */
  parentSessionId: string
  /**
   * The session in which the work is done; a status push is matched to its delegation by this id.
   */
  childSessionId: string
  updatedAt: number
  completedAt?: number
  /** Relative to the folder of the task. */
  artifacts: { path: string; status: 'added' }[]
}

const DELEGATIONS = 'bot delegations'
/**
 * Falls back to the id, so a report can still be written when the companion is no longer there.
 */
const nameOf = ({ store }: Desktop, botId: string) => findTeammate(store, botId)?.name ?? botId

function metaOf(desktop: Desktop, delegation: Delegation): BotCollaborationMeta {
  const { id, requestingBotId, workerBotId, parentSessionId, childSessionId, title } = delegation
  return {
    ...{ v: 1, role: 'delegation-request', delegationId: id, parentSessionId, childSessionId, objective: title },
    ...{ fromBotId: requestingBotId, fromBotName: nameOf(desktop, requestingBotId) },
    ...{ toBotId: workerBotId, toBotName: nameOf(desktop, workerBotId) },
  }
}

/** The other companion begins at once, in a task of its own. */
export function handOver(desktop: Desktop, from: { botId: string; sessionId: string }, to: Teammate, title: string) {
  const { store, sessions, inputs, agents, options } = desktop
  const own = store.session(to.sessionId)
  // The work happens where the other companion's own conversation has its folder, and paths of
  // written files are later resolved against it.
  const place = { workspaceKind: own?.workspaceKind, projectDir: own?.projectDir, workingDir: own?.workingDir }
  const companion = { id: to.id, name: to.name, role: 'task' }
  const child = sessions.create({ ...place, title, source: 'bot', companion, permissionMode: 'acceptEdits' })
  const delegation: Delegation = {
    ...{ id: globalThis.crypto.randomUUID(), requestingBotId: from.botId, workerBotId: to.id, title },
    ...{ parentSessionId: from.sessionId, childSessionId: child.id, status: 'running', artifacts: [] },
    updatedAt: options.clock.now(),
  }
  // Has to be stored before the agent starts, because `noticeDelegation` finds the record by its
  // session when the agent stops.
  store.setValue(DELEGATIONS, [...store.value<Delegation[]>(DELEGATIONS, []), delegation])
  writeBetween(desktop, { fromId: from.botId, toId: to.id, text: title })
  sessions.write(from.sessionId, {
    ...{ role: 'assistant', content: '', clientId: `bot-delegation:${delegation.id}` },
    agentMeta: { botCollaboration: metaOf(desktop, delegation) },
  })
  // The title is the whole instruction. It is queued before `advance`, so the agent has an input
  // to begin with.
  inputs.add(child.id, { clientId: globalThis.crypto.randomUUID(), text: title })
  agents.advance(child.id)
}

/** Sees everything that this computer tells its phones: the end of a task is reported to whoever handed it over. */
export function noticeDelegation(desktop: Desktop, channel: string, payload: unknown): void {
  // Only an explicit false counts as a stop; a payload without `isRunning` is passed over.
  if (channel !== 'tamber:status-changed' || !isRecord(payload) || payload.isRunning !== false) return
  const all = desktop.store.value<Delegation[]>(DELEGATIONS, [])
  // Asking for 'running' makes each delegation be reported once: `report` changes the status, so a
  // later stop of the same session finds nothing.
  const ended = all.find(({ childSessionId, status }) => childSessionId === payload.sessionId && status === 'running')
  if (ended) report(desktop, ended)
}

/** Tasks that the last end of the program cut off. */
export function settleDelegations(desktop: Desktop): void {
  for (const delegation of desktop.store.value<Delegation[]>(DELEGATIONS, []))
    if (delegation.status === 'running' && !desktop.agents.isRunning(delegation.childSessionId))
      report(desktop, delegation)
}

function report(desktop: Desktop, delegation: Delegation): void {
  const { store, sessions, options, files, push } = desktop
  const { id, parentSessionId, childSessionId, workerBotId, requestingBotId, title } = delegation
  const rows = store.messages(childSessionId)
  // A finished turn is the sign of success. If the agent was cut off before one, no row matches
  // and the status becomes 'failed'.
  const answer = rows.findLast(({ role, agentMeta }) => role === 'assistant' && agentMeta?.turnCompleted === true)
  // Collects paths from calls of the 'Write' tool alone. For other rows the empty array adds
  // nothing to the flattened list.
  const written = rows.flatMap(({ role, content }) => {
    const input = role === 'tool_use' && isRecord(content) && content.toolName === 'Write' ? content.input : null
    return isRecord(input) && typeof input.file_path === 'string' ? input.file_path : []
  })
  const status = answer ? 'completed' : 'failed'
  const said = (answer && textOf(answer)) || 'It could not be finished.'
  const folder = String(store.session(childSessionId)?.workingDir ?? files.root)
  const now = options.clock.now()
  const done: Delegation = {
    ...{ ...delegation, status, updatedAt: now, completedAt: now },
    artifacts: written.map((path) => ({ path, status: 'added' })),
  }
  // Stored before anything is written to the parent, so whoever asks after seeing the result row
  // gets the final status. The list is read afresh and only this record is swapped.
  store.setValue(
    DELEGATIONS,
    store.value<Delegation[]>(DELEGATIONS, []).map((one) => (one.id === id ? done : one)),
  )
  // The stored record keeps the paths as they were written, while the result in the conversation
  // gets them joined to the folder.
  const artifacts = written.map((path) => ({ absolutePath: join(folder, path) }))
  const result = { runSequence: 1, status, text: said, artifacts, workingDir: folder, title } as const
  const meta = { ...metaOf(desktop, done), role: 'delegation-result', result } as const
  sessions.writeAlone(parentSessionId, {
    ...{ role: 'assistant', content: '', clientId: `bot-delegation-result:${id}:1` },
    agentMeta: { botCollaboration: meta },
  })
  // The sender is now the worker. Since a thread has one id for both directions, the answer lands
  // in the thread of the request.
  writeBetween(desktop, { fromId: workerBotId, toId: requestingBotId, text: said })
  const worker = nameOf(desktop, workerBotId)
  // The row before carries the result as data and has no words; this one says it in words and
  // closes the turn in the parent conversation.
  sessions.writeAlone(parentSessionId, {
    ...{ role: 'assistant', content: answer ? `${worker} is done. ${said}` : `${worker} could not finish it.` },
    agentMeta: { turnCompleted: true, botTaskResults: [meta] },
  })
  // Comes last, so a phone that reads on this signal finds both rows and the new status.
  push('tamber:bot-delegation:changed', { parentSessionId, delegationId: id })
}

export const delegationChannels: ChannelGroup = ({ store }) => [
  serve('tamber:bot-delegations:list', ([id]) => {
    const sessionId = text(id, 'The conversation')
    const own = store.value<Delegation[]>(DELEGATIONS, []).filter((one) => one.parentSessionId === sessionId)
    // `toReversed` makes a copy, newest first, and leaves the stored array in its order.
    return { ok: true, delegations: own.toReversed() }
  }),
]
