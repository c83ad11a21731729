/*
 * Holds, in memory only, the effort and speed that computers report for their tasks' models.
 * Pushes from a computer and setters on the phone both go through one merge, which raises a
 * version when something differs; components draw again by that version, since the maps change in
 * place. Setters also hand the change on to the caller's persist.
 */
import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'
import type { FastMode } from 'tamber-shared/channels'
import { asRecord, readName, readOneOf } from '@/lib/read-record'
import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import { isFastMode, type ModelMemory } from './model-memory'

interface Choice {
  effort?: string
  fast?: FastMode
}

/** What computers remember of their tasks' models. Keyed by computer too: none may speak for another's task. */
const mirror = new Map<string, Map<string, Choice>>()
const version = createStore(0)

/**
 * As JSON, the parts can't run into each other: a:b with c and a with b:c give different keys.
 */
const sessionKey = (deviceId: string, sessionId: string) => JSON.stringify([deviceId, sessionId])
const modelKey = (agentKind: AgentKind, providerId: string, modelId: string) =>
  JSON.stringify([agentKind, providerId, modelId])

function remember(session: string, model: string, change: Choice): void {
  const models = mirror.get(session) ?? new Map<string, Choice>()
  const known = models.get(model)
  // An empty change has no entries and so is never news; a push with neither a usable effort nor
  // speed stops here.
  const isNews = Object.entries(change).some(([name, value]) => known?.[name as keyof Choice] !== value)
  if (!isNews) return
  mirror.set(session, models)
  // Merged, so that a change of effort alone keeps the speed known before.
  models.set(model, { ...known, ...change })
  version.set((count) => count + 1)
}

export function applySessionModelPrefPush(deviceId: string, payload: unknown): void {
  const record = asRecord(payload)
  const agent = readOneOf(record?.agent, AGENT_KINDS)
  const [sessionId, providerId, model] = [record?.sessionId, record?.providerId, record?.model].map(readName)
  if (!record || !agent || !sessionId || !providerId || !model) return
  // Effort counts when it is a usable name, speed by its type, so a fast of false is kept.
  const effort = readName(record.effort)
  remember(sessionKey(deviceId, sessionId), modelKey(agent, providerId, model), {
    ...(effort && { effort }),
    ...(isFastMode(record.fast) && { fast: record.fast }),
  })
}

export function clearSessionMirror(deviceId: string, sessionId: string): void {
  if (mirror.delete(sessionKey(deviceId, sessionId))) version.set((count) => count + 1)
}

export function clearSessionMirrors(): void {
  mirror.clear()
  version.set((count) => count + 1)
}

type Persist = (agentKind: AgentKind, providerId: string, modelId: string, change: Choice) => void

/** The task's own memory; what changes here is kept by its computer. */
export function makeSessionMirrorAccessors(deviceId: string, sessionId: string, persist: Persist): ModelMemory {
  const session = sessionKey(deviceId, sessionId)
  const known = (...model: Parameters<typeof modelKey>) => mirror.get(session)?.get(modelKey(...model))
  return {
    getEffort: (...model) => known(...model)?.effort,
    getFast: (...model) => known(...model)?.fast,
    setEffort(agentKind, providerId, modelId, effort) {
      // Remembered before it is persisted, so the phone reads the new value at once. Missing ids
      // or an empty effort skip only the mirror; persist is called all the same.
      if (providerId && modelId && effort) remember(session, modelKey(agentKind, providerId, modelId), { effort })
      persist(agentKind, providerId, modelId, { effort })
    },
    setFast(agentKind, providerId, modelId, fast) {
      if (providerId && modelId) remember(session, modelKey(agentKind, providerId, modelId), { fast })
      persist(agentKind, providerId, modelId, { fast })
    },
  }
}

export const useSessionModelMirrorVersion = (): number => useStore(version)
