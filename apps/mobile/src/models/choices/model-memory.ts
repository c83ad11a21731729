import type { AgentKind } from 'tamber-shared/agent-kind'
import type { FastMode } from 'tamber-shared/channels'
import { asRecord } from '@/lib/read-record'

/** With which effort and speed a model comes back when it is picked again. */
export interface ModelMemory {
  getEffort(agentKind: AgentKind, providerId: string, modelId: string): string | undefined
  setEffort(agentKind: AgentKind, providerId: string, modelId: string, effort: string): void
  getFast(agentKind: AgentKind, providerId: string, modelId: string): FastMode | undefined
  setFast(agentKind: AgentKind, providerId: string, modelId: string, fastMode: FastMode): void
  clearEffort?(agentKind: AgentKind, providerId: string, modelId: string): void
  clearFast?(agentKind: AgentKind, providerId: string, modelId: string): void
}

/** What is remembered of the models of one provider and agent. */
export interface ModelMemorySlot {
  effortByModel: Record<string, string>
  fastByModel: Record<string, FastMode>
}
/** By scope (a use on this phone, or a computer), then by agent and provider. */
export type RememberedChoices = Record<string, Record<string, ModelMemorySlot>>

export const slotKey = (agentKind: AgentKind, providerId: string): string => `${agentKind}:${providerId}`

export const isFastMode = (value: unknown): value is FastMode => typeof value === 'boolean' || value === 'ultrafast'
const isEffort = (value: unknown): value is string => typeof value === 'string' && value !== ''

function readEntries<Value>(value: unknown, fits: (value: unknown) => value is Value): Record<string, Value> {
  const entries = Object.entries(asRecord(value) ?? {})
  return Object.fromEntries(entries.filter((entry): entry is [string, Value] => entry[0] !== '' && fits(entry[1])))
}

/** What is sound in a stored text's value; the rest costs only itself. */
export function readChoices(value: unknown): RememberedChoices {
  const choices: RememberedChoices = {}
  for (const [scope, slots] of Object.entries(asRecord(value) ?? {})) {
    const kept = Object.entries(asRecord(slots) ?? {}).flatMap(([key, slot]) => {
      const { effortByModel, fastByModel } = asRecord(slot) ?? {}
      const read = {
        effortByModel: readEntries(effortByModel, isEffort),
        fastByModel: readEntries(fastByModel, isFastMode),
      }
      return key === '' || isEmptySlot(read) ? [] : [[key, read] as const]
    })
    if (scope !== '' && kept.length > 0) choices[scope] = Object.fromEntries(kept)
  }
  return choices
}

const isEmptySlot = ({ effortByModel, fastByModel }: ModelMemorySlot) =>
  Object.keys(effortByModel).length === 0 && Object.keys(fastByModel).length === 0
