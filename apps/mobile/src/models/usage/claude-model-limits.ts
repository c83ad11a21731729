import { asRecord, readFitting, readText, type UnknownRecord } from '@/lib/read-record'

const FAMILIES = ['fable', 'mythos', 'opus', 'sonnet', 'haiku'] as const
export type ClaudeModelFamily = (typeof FAMILIES)[number]

/** The family of a model, of which its id or its name may tell; a bracketed ending is about its context. */
export function claudeModelFamily(model: unknown): ClaudeModelFamily | null {
  const name = (readText(model) ?? '').trim().toLowerCase()
  const bare = name.endsWith(']') ? name.replace(/\[[^\]]*\]$/, '') : name
  return FAMILIES.find((family) => bare.includes(family)) ?? null
}

export function scopedWindowBelongsToFamily(window: UnknownRecord, family: ClaudeModelFamily): boolean {
  const own = claudeModelFamily(window.modelId)
  return own ? own === family : (readText(window.modelDisplayName) ?? '').trim().toLowerCase().includes(family)
}

/** The limit that holds for a model's family alone. */
export function matchScopedWindowForModel(windows: unknown, model: unknown): UnknownRecord | null {
  const family = claudeModelFamily(model)
  if (!family) return null
  return readFitting(windows, asRecord).find((window) => scopedWindowBelongsToFamily(window, family)) ?? null
}
