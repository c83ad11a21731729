/*
 * Turns a loosely typed request into a report that can be shown for confirmation. The draft is
 * strict: without a readable title, body and type the whole result is null. The environment is
 * lenient: three of its fields fall back to 'unknown', and the optional ones are left out when
 * they can't be read.
 */
import { cutUnits } from 'tamber-shared/cut-text'
import type { InteractionRequest } from 'tamber-shared/records'
import { asRecord, readName, readOneOf, readText } from '@/lib/read-record'

/** A report that the agent drafted and the user confirms. */
export interface IssueConfirm {
  draft: { title: string; body: string; type: 'feature' | 'bug' }
  env: {
    appVersion: string
    platform: string
    arch: string
    osVersion?: string
    harness?: 'Claude Code' | 'Codex' | 'Pi'
    modelId?: string
  }
}

const MAX_MODEL_ID_LENGTH = 200

export function normalizeIssueConfirm(request: InteractionRequest): IssueConfirm | null {
  const draft = asRecord(request.draft)
  const title = readName(draft?.title)
  const body = readName(draft?.body)
  const type = readOneOf(draft?.type, ['feature', 'bug'])
  if (!title || !body || !type) return null
  const env = asRecord(request.env)
  const known = (name: string) => readName(env?.[name]) ?? 'unknown'
  const osVersion = readName(env?.osVersion)
  const harness = readOneOf(env?.harness, ['Claude Code', 'Codex', 'Pi'])
  const modelName = (readText(env?.modelId) ?? '').trim().replace(/\s+/g, ' ')
  // Runs of white space are collapsed before the cut, so padding doesn't use up the limit. The
  // second trim removes a space that the cut may leave at the end.
  const modelId = cutUnits(modelName, MAX_MODEL_ID_LENGTH).trim()
  return {
    draft: { title, body, type },
    env: {
      ...{ appVersion: known('appVersion'), platform: known('platform'), arch: known('arch') },
      ...(osVersion && { osVersion }),
      ...(harness && { harness }),
      ...(modelId && { modelId }),
    },
  }
}
