/*
 * Moves a draft between the three session modes and records which task it is bound to, without
 * altering the draft passed in. The mode is not stored: it follows from persistentSession and
 * targetSessionId, so the updaters set those two together. While a binding awaits its choice, a
 * marker stands in targetSessionId, and boundSessionId hides it from callers. An update that finds
 * nothing to change returns the same object.
 */
import type { AgentKind } from 'tamber-shared/agent-kind'
import {
  type MobileScheduleDraft,
  MOBILE_SCHEDULE_PENDING_SESSION_ID as PENDING,
  type ScheduleSessionMode,
} from './schedule-draft'

/** In which task the runs of an automation work. */
export function deriveMobileScheduleSessionMode(draft: MobileScheduleDraft): ScheduleSessionMode {
  // The persistent flag wins over a target, so a draft that has both is persistent. The pending
  // marker counts as a target here: the mode is already 'bound' before a task is picked.
  if (draft.persistentSession) return 'persistent'
  return draft.targetSessionId.trim() ? 'bound' : 'fresh'
}

/** The chosen task; empty while there is none. */
export const boundSessionId = ({ targetSessionId }: MobileScheduleDraft): string =>
  targetSessionId.trim() === PENDING ? '' : targetSessionId.trim()

export const hasMobileScheduleRealBinding = (draft: MobileScheduleDraft): boolean => boundSessionId(draft) !== ''

export function updateDraftSessionMode(draft: MobileScheduleDraft, mode: ScheduleSessionMode): MobileScheduleDraft {
  const target = draft.targetSessionId.trim()
  switch (mode) {
    case 'fresh': {
      const isFresh = !draft.persistentSession && draft.targetSessionId === ''
      return isFresh ? draft : { ...draft, persistentSession: false, targetSessionId: '' }
    }
    case 'persistent': {
      // A real target survives this switch, so going back to 'bound' finds 's1' again; only the
      // marker is dropped.
      if (draft.persistentSession && target !== PENDING) return draft
      return { ...draft, persistentSession: true, targetSessionId: target === PENDING ? '' : draft.targetSessionId }
    }
    case 'bound': {
      if (!draft.persistentSession && target) return draft
      return { ...draft, persistentSession: false, targetSessionId: target || PENDING, useWorktree: false }
    }
  }
}

export function updateDraftBoundSessionId(
  draft: MobileScheduleDraft,
  sessionId: string,
  sessionAgentKind?: AgentKind | 'cc',
): MobileScheduleDraft {
  const targetSessionId = sessionId.trim() || PENDING
  const seen = sessionAgentKind === 'cc' ? 'claude-code' : sessionAgentKind
  // The remembered agent is carried over only while the task stays the same. A freshly reported
  // one replaces it, and a pending task gets none.
  const known = draft.boundAgent?.sessionId === targetSessionId ? draft.boundAgent : undefined
  const boundAgent = seen && targetSessionId !== PENDING ? { sessionId: targetSessionId, agentKind: seen } : known
  // Once a model or its agent was chosen, the bound task no longer decides the draft's agent.
  const isChosen = draft.modelAgentKind !== undefined || draft.model.trim() !== ''
  const agentKind = isChosen || !boundAgent ? draft.agentKind : boundAgent.agentKind
  // The agent is compared member by member because boundAgent may be a new object with equal
  // contents.
  const isSame =
    !draft.persistentSession &&
    !draft.useWorktree &&
    draft.targetSessionId === targetSessionId &&
    draft.boundAgent?.sessionId === boundAgent?.sessionId &&
    draft.boundAgent?.agentKind === boundAgent?.agentKind &&
    draft.agentKind === agentKind
  if (isSame) return draft
  // Taken out first, since the spread would otherwise bring back the agent of the previous task
  // when the new one's is not known.
  const { boundAgent: _, ...rest } = draft
  return {
    ...rest,
    persistentSession: false,
    useWorktree: false,
    targetSessionId,
    agentKind,
    ...(boundAgent && { boundAgent }),
  }
}

/** Finds out whose agent the bound task has, where nobody has looked yet. */
export async function resolveMobileScheduleBinding(
  draft: MobileScheduleDraft,
  lookUp: (sessionId: string) => Promise<{ agentKind?: AgentKind | 'cc' }>,
): Promise<MobileScheduleDraft> {
  const sessionId = boundSessionId(draft)
  if (draft.executionMode === 'script' || !sessionId || draft.boundAgent?.sessionId === sessionId) return draft
  const { agentKind } = await lookUp(sessionId)
  // The update clears persistentSession, so the old value is put back. If the lookup names no
  // agent, none is recorded and the next call asks again; a rejected lookup rejects this call too.
  return {
    ...updateDraftBoundSessionId(draft, sessionId, agentKind),
    persistentSession: draft.persistentSession,
  }
}
