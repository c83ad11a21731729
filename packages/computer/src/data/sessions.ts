import { type AgentKind, agentKindForSession, rowAgentKind } from 'tamber-shared/agent-kind'
import { isRecord } from 'tamber-shared/is-record'
import type { AgentSwitchIntent, SessionPatch, SessionRecord } from 'tamber-shared/records'
import type { PushToPhones } from '../desktop.ts'
import type { HostStore, NewMessage, StoredMessage } from './store.ts'
import { teammatesOf, tellTeammatesChanged } from './teammates.ts'

export const UNNAMED_TITLE = 'New Tamber'
const PREVIEW_LENGTH = 200

/** Sessions and their rows: every change is stored first, then told to the phones that follow it. */
export class Sessions {
  private readonly store: HostStore
  private readonly push: PushToPhones

  constructor(store: HostStore, push: PushToPhones) {
    this.store = store
    this.push = push
  }

  create(fields: Partial<SessionRecord>): SessionRecord {
    const now = this.store.time()
    const session = this.store.saveSession({ ...newSession(now), ...fields })
    this.push('local-db:sessions:created', { session })
    return session
  }

  patch(sessionId: string, patch: SessionPatch): SessionRecord | null {
    const session = this.store.patchSession(sessionId, patch)
    if (session) this.push('local-db:sessions:patched', { sessionId, patch })
    if (teammatesOf(this.store).some((mate) => mate.sessionId === sessionId)) tellTeammatesChanged(this.push)
    return session
  }

  /** Writes a row of a running turn, or the new form of one. The turn's end tells what it did to the session's line. */
  write(sessionId: string, message: NewMessage): StoredMessage {
    const row = this.store.transaction(() => {
      const saved = this.store.saveMessage(sessionId, message)
      this.store.patchSession(sessionId, this.summary(sessionId))
      return saved
    })
    this.push('local-db:messages:created', { sessionId, message: row })
    return row
  }

  /** A row outside any turn. */
  writeAlone(sessionId: string, message: NewMessage): StoredMessage {
    const row = this.write(sessionId, message)
    this.patch(sessionId, this.summary(sessionId))
    return row
  }

  /** Another agent goes on with the session; the conversation tells from where. */
  switchAgent({ id, agentKind, model }: SessionRecord, intent: AgentSwitchIntent): void {
    const { targetAgentKind, toAgentDeviceName, ...chosen } = intent
    const next = rowAgentKind(targetAgentKind as AgentKind)
    const systemCardData = {
      ...{ fromAgentKind: agentKindForSession(agentKind), toAgentKind: targetAgentKind, modelOnly: agentKind === next },
      ...{ fromModel: model, toModel: intent.model },
      ...('agentDeviceId' in chosen && { toAgentDeviceId: chosen.agentDeviceId, toAgentDeviceName }),
    }
    const agentMeta = { systemCardType: 'agent-switch', systemCardData }
    this.write(id, { role: 'assistant', content: 'Another agent took over.', agentMeta })
    this.patch(id, { ...chosen, ...this.summary(id), agentKind: next, agentSwitchIntent: null })
  }

  /** What a phone compares to know whether it has to read the rows again. */
  summary(sessionId: string): SessionPatch {
    const latest = this.store.latestMessages(sessionId, 20)
    return {
      updatedAt: this.store.time(),
      preview: latest.map(previewOf).find((preview) => preview !== null) ?? '',
      _count: { messages: this.store.countMessages(sessionId) },
    }
  }

  /** Takes away the row with this id and all that follow it. */
  rewind(sessionId: string, messageId: string): SessionRecord | null {
    const removed = this.store.deleteMessagesFrom(sessionId, messageId)
    this.push('local-db:messages:deleted', {
      sessionId,
      ids: removed.map((row) => row.id),
      clientIds: removed.map((row) => row.clientId),
    })
    return this.patch(sessionId, this.summary(sessionId))
  }
}

export function newSession(now: string): SessionRecord {
  return {
    id: globalThis.crypto.randomUUID(),
    title: UNNAMED_TITLE,
    status: 'active',
    source: null,
    parentSessionId: null,
    workspaceKind: 'project',
    agentKind: 'cc',
    agentDeviceId: null,
    model: 'sonnet-5',
    providerId: 'anthropic',
    effort: 'medium',
    permissionMode: 'default',
    fastMode: false,
    pinnedAt: null,
    clearedAt: null,
    tags: [],
    createdAt: now,
    updatedAt: now,
    userSendAt: now,
    _count: { messages: 0 },
  }
}

type Told = Pick<StoredMessage, 'role' | 'content'> & Pick<NewMessage, 'agentMeta'>

/** The words of a row that a person wrote or reads; null for the agent's work and for what a companion says to itself. */
export function textOf({ role, content, agentMeta }: Told): string | null {
  if ((role !== 'assistant' && role !== 'user') || agentMeta?.botPrivateReply === true) return null
  const text = isRecord(content) ? content.text : content
  return typeof text === 'string' ? text : null
}

export function previewOf(row: Told): string | null {
  return textOf(row)?.replace(/\s+/g, ' ').trim().slice(0, PREVIEW_LENGTH) || null
}
