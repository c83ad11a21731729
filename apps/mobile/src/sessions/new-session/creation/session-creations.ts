import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { isDefaultDraftSessionTitle } from '@/labels/tasks/draft-session-title'
import { type Clock, systemClock } from '@/lib/clock'
import { CodedError, errorMessage } from '@/lib/coded-error'
import { Listeners } from '@/lib/listeners'
import { log } from '@/lib/log'
import { randomUuid } from '@/platform/device/crypto'
import type { DurableOutbox, OutboxPatch } from '../../outbox/records/durable-outbox'
import { mobileDurableOutbox } from '../../outbox/records/mobile-outbox'
import { outboxItemAttachments } from '../../outbox/records/outbox-item'
import { isDurableOutboxSettled, type OutboxRecord } from '../../outbox/records/outbox-record'
import type { RemoteSession } from '../../store/remote-session'
import { remoteSessionStore } from '../../store/remote-session-store'
import {
  buildRemoteCreateSessionOptions,
  type NewSessionDraft,
  sessionFromCreateResult,
} from '../draft/new-session-draft'
import { type WorktreeLedger, worktreeLedger } from '../worktrees/worktree-ledger'
import type { WorktreePlan } from '../worktrees/worktree-rules'
import { type CreationHost, createSessionIdempotent } from './create-session'
import {
  type CreationRecord,
  changeCreation,
  failedCreation,
  findStored,
  givenUpCreation,
  isCreation,
  isGivenUpCreation,
  isUnmadeCreation,
  madeCreation,
  mayHaveEmptySession,
} from './creation-records'
import { makeWorktree } from './make-worktree'

/** A session that the phone is creating, or could not create. Gone once the computer has it. */
export interface NewSessionCreationTask {
  readonly sessionId: string
  readonly deviceId: string
  readonly deviceName: string
  readonly status: 'running' | 'create-failed'
  readonly startedAt: number
  readonly error: string | null
}

interface CreationsOptions {
  outbox: DurableOutbox
  ledger: WorktreeLedger
  store?: typeof remoteSessionStore
  clock?: Clock
}
interface SessionPlan {
  sessionId: string
  deviceId: string
  draft: NewSessionDraft
  worktree?: WorktreePlan
}
export type SessionCreations = ReturnType<typeof createSessionCreations>

/** Throws once another account is signed in: nothing more is done in the name of the first. */
function ownerCheck(): () => void {
  const owner = getMobileAuthOwner()
  return () => {
    if (!isMobileAuthOwnerCurrent(owner)) throw new CodedError('STALE_AUTH_OWNER')
  }
}

/** The new tasks whose sessions are being created, at most one creation for each session. */
export function createSessionCreations(options: CreationsOptions) {
  const { outbox, ledger, store = remoteSessionStore, clock = systemClock } = options
  const tasks = new Map<string, NewSessionCreationTask>()
  const listeners = new Listeners()
  const set = (task: NewSessionCreationTask) => {
    tasks.set(task.sessionId, task)
    listeners.emit()
  }
  const end = (sessionId: string) => {
    if (tasks.delete(sessionId)) listeners.emit()
  }

  /** The task as the lists show it until its computer does. */
  function sessionOfCreation({ item, creation, createdAt }: CreationRecord): RemoteSession {
    const attachments = outboxItemAttachments(item)
    const made = { sessionId: item.sessionId }
    const session = sessionFromCreateResult(made, { ...creation.draft, attachments }, new Date(createdAt))
    return { ...session, pendingLocalCreation: true }
  }
  function hideSession({ sessionId, deviceId }: Pick<NewSessionCreationTask, 'sessionId' | 'deviceId'>): void {
    const listed = store.getSession(sessionId)
    if (listed?.pendingLocalCreation && store.getSessionDeviceId(sessionId) === deviceId)
      store.applySessionPatch(deviceId, sessionId, { status: 'deleted' })
  }

  /** The text is back where it can be changed, or given up. */
  function dismissNewSessionCreation(sessionId: string): void {
    const task = tasks.get(sessionId)
    if (!task) return
    tasks.delete(sessionId)
    hideSession(task)
    listeners.emit()
  }

  /** Has the computer make the session, in a worktree where one is wanted. `onAsk` runs each time before it is asked. */
  async function makeSession(
    { sessionId, deviceId, draft, worktree: plan }: SessionPlan,
    host: CreationHost,
    check: () => void,
    onAsk: () => Promise<void> = async () => undefined,
  ): Promise<{ workDir: string | null; forgetWorktree: () => Promise<void> }> {
    const { accountId } = getMobileAuthOwner()
    const guard = { check, clock }
    const worktree = plan && (await makeWorktree({ accountId, sessionId, deviceId, plan }, ledger, host, guard))
    const placed = worktree ? { ...draft, workingDir: worktree.path } : draft
    let isNoted = false
    const order = {
      ...{ sessionId, deviceId },
      options: buildRemoteCreateSessionOptions(placed),
      async onAsk() {
        if (!isNoted) await worktree?.noteSessionAsked()
        isNoted = true
        await onAsk()
      },
    }
    try {
      const made = await createSessionIdempotent(order, host, guard)
      return { ...made, forgetWorktree: async () => worktree?.forget() }
    } catch (error) {
      check()
      // The computer refuses when a session works there after all; the ledger knows it until that is settled.
      await worktree?.cancel()
      throw error
    }
  }

  /** False once the user has deleted the task. */
  function isWanted(record: CreationRecord): boolean {
    const stored = findStored(outbox, record)
    return stored !== undefined && !isDurableOutboxSettled(stored) && !isGivenUpCreation(stored)
  }

  async function create(record: CreationRecord, host: CreationHost): Promise<string | null> {
    const { creation, deviceId, item } = record
    const { draft, worktree } = creation
    const checkOwner = ownerCheck()
    const note = async (change: (stored: CreationRecord) => OutboxPatch) => {
      await changeCreation(outbox, record, (stored) => {
        if (isGivenUpCreation(stored)) throw new CodedError('SUPERSEDED')
        return change(stored)
      })
      checkOwner()
    }
    const { workDir, forgetWorktree } = await makeSession(
      { sessionId: item.sessionId, deviceId, draft, worktree },
      host,
      checkOwner,
      () => note((stored) => ({ creation: { ...stored.creation, askedAt: clock.now() } })),
    )
    await note(madeCreation)
    // Not before: when nobody wants the session in the end, its worktree goes as well.
    await forgetWorktree()
    return workDir
  }

  return {
    getNewSessionCreationTask: (sessionId: string): NewSessionCreationTask | null => tasks.get(sessionId) ?? null,
    hasLiveNewSessionCreation: (sessionId: string): boolean => tasks.has(sessionId),
    subscribeNewSessionCreationTasks: (listener: () => void) => listeners.add(listener),
    sessionOfCreation,

    /** Nobody knows yet whether the session will be, or has been made: what belongs to it stays. */
    isUndecided: (sessionId: string): boolean =>
      tasks.has(sessionId) ||
      ledger.isPrecreatedWorktreeRegistrationInFlight(sessionId) ||
      outbox
        .getSnapshot()
        .some(
          (record) =>
            record.item.sessionId === sessionId &&
            (isGivenUpCreation(record) || isUnmadeCreation(record)) &&
            mayHaveEmptySession(record),
        ),

    /** The creation has failed, and no screen shows that any more. */
    hideUnmadeSession({ deviceId, item }: OutboxRecord): void {
      if (!tasks.has(item.sessionId)) hideSession({ deviceId, sessionId: item.sessionId })
    },

    /** Goes on by itself, whatever the screen does. The record stands in the outbox already. */
    startNewSessionCreation(record: CreationRecord, host: CreationHost): Promise<void> {
      const owner = getMobileAuthOwner()
      const { deviceId, creation, item } = record
      const { sessionId } = item
      const task = { sessionId, deviceId, deviceName: creation.deviceName, startedAt: clock.now() }
      const session = sessionOfCreation(record)
      store.upsertDeviceSession(deviceId, creation.deviceName, session)
      // The computer names the task only once it knows its first message.
      if (session.title && !isDefaultDraftSessionTitle(session.title))
        store.setPendingTitlePreview(sessionId, session.title)
      set({ ...task, status: 'running', error: null })
      return create(record, host)
        .then((workDir) => {
          if (workDir) store.applySessionPatch(deviceId, sessionId, { workingDir: workDir })
          end(sessionId)
          if (creation.draft.team) host.startTeam?.(sessionId, creation.draft.team)
        })
        .catch(async (error) => {
          if (!isMobileAuthOwnerCurrent(owner)) {
            hideSession(task)
            return end(sessionId)
          }
          if (!isWanted(record)) return end(sessionId)
          log('warn', 'new-session', 'creation failed', { reason: errorMessage(error) })
          const text = humanizeRemoteError(error)
          await changeCreation(outbox, record, (stored) => failedCreation(stored, text)).catch(() => undefined)
          set({ ...task, status: 'create-failed', error: text })
        })
    },

    /** Begins a task without a first message, and gives its id once the computer has it. */
    async createEmptySession(
      plan: Omit<SessionPlan, 'sessionId'> & { deviceName: string },
      host: CreationHost,
    ): Promise<string> {
      const check = ownerCheck()
      const sessionId = randomUuid()
      const { workDir, forgetWorktree } = await makeSession({ ...plan, sessionId }, host, check)
      await forgetWorktree()
      const session = sessionFromCreateResult({ sessionId, ...(workDir && { workDir }) }, plan.draft)
      store.upsertDeviceSession(plan.deviceId, plan.deviceName, session)
      if (plan.draft.team) host.startTeam?.(sessionId, plan.draft.team)
      return sessionId
    },

    /** The user deletes a task that its computer does not have yet; false when there is no such creation. */
    async giveUpNewSession(sessionId: string): Promise<boolean> {
      const record = outbox.getSnapshot().find((other) => other.item.sessionId === sessionId && isUnmadeCreation(other))
      if (!record || !isCreation(record)) return false
      await changeCreation(outbox, record, (stored) => givenUpCreation(stored))
      dismissNewSessionCreation(sessionId)
      hideSession({ sessionId, deviceId: record.deviceId })
      return true
    },

    /** The user puts a task away that its computer has, but not its first message. */
    async putAwayNewSession(sessionId: string, status: 'archived' | 'deleted'): Promise<void> {
      const record = outbox
        .getSnapshot()
        .filter(isCreation)
        .find((other) => other.item.sessionId === sessionId && !isDurableOutboxSettled(other))
      if (!record) return
      await changeCreation(outbox, record, (stored) =>
        status === 'deleted' ? givenUpCreation(stored) : { creation: { ...stored.creation, isPutAway: true } },
      )
    },

    dismissNewSessionCreation,
  }
}

export const sessionCreations = createSessionCreations({ outbox: mobileDurableOutbox, ledger: worktreeLedger })
export const {
  getNewSessionCreationTask,
  hasLiveNewSessionCreation,
  subscribeNewSessionCreationTasks,
  startNewSessionCreation,
  dismissNewSessionCreation,
  giveUpNewSession,
  putAwayNewSession,
  createEmptySession,
} = sessionCreations
