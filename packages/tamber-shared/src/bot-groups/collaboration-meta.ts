/*
 * Defines the record that travels with each step of a task handed from bot to bot, and checks such
 * a record when it arrives as unknown data. One reader judges the whole: a single bad field makes
 * it null, and a good record is rebuilt from the known fields alone. The same preview function
 * shortens interjections wherever it is called.
 */
import { asRecord, readInteger, readList, readName, readOneOf, readText, type UnknownRecord } from '../read-record.ts'

/** The outcome of one run of a task that a bot handed to another. */
export interface BotDelegationResult extends UnknownRecord {
  runSequence: number
  status: 'completed' | 'failed' | 'cancelled' | 'timed-out'
  text: string
  artifacts: (UnknownRecord & { absolutePath: string })[]
  workingDir?: string
  title?: string
  error?: string
}

/**
 * Both the role type and the reader draw on this list, so an entry added here widens the two
 * together.
 */
const ROLES = [
  ...(['delegation-request', 'delegation-result', 'guest-result', 'interjection'] as const),
  ...(['guest-request', 'result-mirror'] as const),
]

/** What the computers say of a step in the work of several bots. */
export interface BotCollaborationMeta {
  v: 1
  role: (typeof ROLES)[number]
  delegationId: string
  fromBotId: string
  fromBotName: string
  toBotId: string | null
  toBotName: string
  parentSessionId: string | null
  childSessionId: string | null
  result?: BotDelegationResult
  objective: string
  interjectionPreview?: string
}

export const BOT_INTERJECTION_PREVIEW_MAX = 200

export function botInterjectionPreview(text: string): string {
  const line = text.split(/\r?\n/).find((candidate) => candidate.trim() !== '')
  // Splits by code point, so the cut never halves an emoji; 200 of them can take 400 UTF-16 units.
  return Array.from((line ?? '').trim())
    .slice(0, BOT_INTERJECTION_PREVIEW_MAX)
    .join('')
}

function isDelegationResult(value: unknown): value is BotDelegationResult {
  const result = asRecord(value)
  const artifacts = readList(result?.artifacts, (entry) => readText(asRecord(entry)?.absolutePath))
  // Absent passes, null does not.
  const isOptionalText = (name: string) => result?.[name] === undefined || typeof result[name] === 'string'
  return (
    readInteger(result?.runSequence, 1) !== null &&
    readOneOf(result?.status, ['completed', 'failed', 'cancelled', 'timed-out']) !== null &&
    typeof result?.text === 'string' &&
    artifacts !== null &&
    ['workingDir', 'title', 'error'].every(isOptionalText)
  )
}

export function readBotCollaborationMeta(value: unknown): BotCollaborationMeta | null {
  const record = asRecord(value)
  const role = readOneOf(record?.role, ROLES)
  if (record?.v !== 1 || !role) return null
  const { toBotId, parentSessionId, childSessionId, fromBotName, toBotName, objective, result } = record
  const delegationId = readName(record.delegationId)
  const fromBotId = readName(record.fromBotId)
  if (!delegationId || !fromBotId || (toBotId !== null && !readName(toBotId))) return null
  if (![fromBotName, toBotName, objective].every((text) => typeof text === 'string')) return null
  // Null is a valid id here, but a missing one is refused.
  if (![parentSessionId, childSessionId].every((id) => id === null || typeof id === 'string')) return null
  if (role === 'delegation-result' && !isDelegationResult(result)) return null
  // Gives false for other roles and an empty text for a blank preview; the spread below then
  // leaves the field out.
  const preview = role === 'interjection' && botInterjectionPreview(readText(record.interjectionPreview) ?? '')
  // The cast is needed because the checks through every do not narrow the destructured values.
  return {
    ...{ v: 1, role, delegationId, fromBotId, fromBotName, toBotId, toBotName, parentSessionId, childSessionId },
    ...(result !== undefined && { result }),
    objective,
    ...(preview && { interjectionPreview: preview }),
  } as BotCollaborationMeta
}
