/*
 * Parsers that turn untyped answers into typed results built anew, field by field, so unknown
 * members don't pass through. Two ways of failing run side by side: a required field that doesn't
 * fit throws and ends the whole parse, while several optional ones are dropped so that the rest
 * stays usable. The poll parser reuses the read parser for its runs, and the reshare result reuses
 * the batch parser. They share no state between calls.
 */
import { asRecord, readInteger } from '../read-record.ts'
import { base64Of, countOf, flagsOf, listOf, matchOf, oneOf, recordOf, refuse, textOf } from './remote-agent-fields.ts'
import {
  REMOTE_AGENT_BATCH_ID_PATTERN,
  REMOTE_AGENT_DIGEST_PATTERN,
  REMOTE_AGENT_KINDS,
  REMOTE_AGENT_MAX_IDLE_RECLAIM_MINUTES,
  REMOTE_AGENT_MAX_POLL_RUNS,
  REMOTE_AGENT_MAX_READ_BYTES,
  REMOTE_AGENT_MAX_RESHARE_ENTRIES,
  REMOTE_AGENT_MAX_RESHARE_NAME_LENGTH,
  REMOTE_AGENT_MAX_SKILL_DIGESTS,
  REMOTE_AGENT_MAX_UPLOAD_CHUNK_BYTES,
  REMOTE_AGENT_RESHARE_KEY_PATTERN,
  REMOTE_AGENT_RESHARE_STATES,
  REMOTE_AGENT_RUN_ID_PATTERN,
  REMOTE_AGENT_SKILL_KEY_PATTERN,
} from './remote-agent-limits.ts'

/** What the lending computer says: what it can run, what became of a run, whom it lets lend on. */

const ABILITIES = [
  'virtualWorkspace',
  'localApplication',
  'nativeFork',
  'nativeHistoryTransfer',
  'imageRecovery',
  'imageRecoveryRelay',
  'guestRelay',
  'directGuestExecution',
  'groupContinuity',
  'relayModelAccess',
  'reshareConsent',
  'reshareBatch',
] as const
const FAST_POLICIES = ['subscriptionFastPolicy', 'subscriptionFastPolicyCache'] as const

export type RemoteAgentCaps = {
  version: number
  agents: { kind: (typeof REMOTE_AGENT_KINDS)[number]; available: boolean }[]
  maxRuns: number
  uploadChunkBytes: number
  maxPayloadBytes: number
  idleReclaimMinutes?: number
  managedSkills?: { digests: Record<string, string> }
} & Partial<Record<(typeof ABILITIES)[number] | (typeof FAST_POLICIES)[number], true>>

/**
 * The numbers read by countOf must be there and in range, so a maxRuns of 0 ends the parse;
 * abilities, agents, idle time and skills that don't fit are left out.
 */
export function parseRemoteAgentCaps(value: unknown): RemoteAgentCaps {
  const record = recordOf(value)
  const idleReclaimMinutes = readInteger(record.idleReclaimMinutes, 0, REMOTE_AGENT_MAX_IDLE_RECLAIM_MINUTES)
  const managedSkills = parseManagedSkillCaps(record.managedSkills)
  // A missing list counts as empty, and an entry of an unlisted kind disappears. Only an exact
  // true makes an agent available, so 'yes' reads as false.
  const agents = (Array.isArray(record.agents) ? record.agents : []).flatMap((entry) => {
    const agent = asRecord(entry)
    const kind = REMOTE_AGENT_KINDS.find((known) => known === agent?.kind)
    return kind ? [{ kind, available: agent?.available === true }] : []
  })
  return {
    version: countOf(record.version, 1_000, 1),
    agents,
    maxRuns: countOf(record.maxRuns, 1_000, 1),
    uploadChunkBytes: countOf(record.uploadChunkBytes, REMOTE_AGENT_MAX_UPLOAD_CHUNK_BYTES, 1),
    maxPayloadBytes: countOf(record.maxPayloadBytes),
    ...flagsOf(record, ABILITIES),
    ...(idleReclaimMinutes !== null && { idleReclaimMinutes }),
    ...flagsOf(record, FAST_POLICIES),
    ...(managedSkills && { managedSkills }),
  }
}

export function parseManagedSkillCaps(value: unknown): { digests: Record<string, string> } | undefined {
  const skills = asRecord(value)
  if (!skills) return undefined
  // The cut comes before the filter, so the first 512 entries count against the limit even where
  // their key or digest is then dropped.
  const entries = Object.entries(asRecord(skills.digests) ?? {}).slice(0, REMOTE_AGENT_MAX_SKILL_DIGESTS)
  const fitting = entries.filter(
    (entry): entry is [string, string] =>
      REMOTE_AGENT_SKILL_KEY_PATTERN.test(entry[0]) &&
      typeof entry[1] === 'string' &&
      REMOTE_AGENT_DIGEST_PATTERN.test(entry[1]),
  )
  return { digests: Object.fromEntries(fitting) }
}

export interface RemoteAgentReadResult {
  cursor: number
  from?: number
  /** Base64. */
  data?: string
  done?: true
}
/**
 * The cursor is required and caps from: with a cursor of 1, a from of 1 passes and one of 2
 * throws.
 */
export function parseRemoteAgentReadResult(value: unknown): RemoteAgentReadResult {
  const { cursor: end, from, data, done } = recordOf(value)
  const cursor = countOf(end)
  // An unfinished read leaves done out; an explicit false is refused, not taken as absent.
  if (done !== undefined && done !== true) refuse()
  return {
    cursor,
    ...(from !== undefined && { from: countOf(from, cursor) }),
    ...(data !== undefined && { data: base64Of(data, REMOTE_AGENT_MAX_READ_BYTES) }),
    ...(done === true && { done: true as const }),
  }
}

export interface RemoteAgentPollResult {
  runs: (RemoteAgentReadResult & { runId: string; missing?: true })[]
}
export function parseRemoteAgentPollResult(value: unknown): RemoteAgentPollResult {
  const runs = listOf(recordOf(value).runs, REMOTE_AGENT_MAX_POLL_RUNS).map((entry) => {
    const run = recordOf(entry)
    const runId = matchOf(run.runId, REMOTE_AGENT_RUN_ID_PATTERN)
    // A run flagged as missing still needs a valid cursor, since the read parser runs on the same
    // record.
    return { runId, ...parseRemoteAgentReadResult(run), ...flagsOf(run, ['missing']) }
  })
  return { runs }
}

const MAX_FORK_PAIRS = 100_000
/**
 * A NUL character is refused anywhere in the name. The String call merely makes the search
 * possible: another type still fails in textOf.
 */
const forkIdOf = (value: unknown): string => (String(value).includes('\0') ? refuse() : textOf(value, 4_096, 1))

export interface RemoteAgentForkResult {
  newSdkSessionId: string
  /** The old and the new name of each message. */
  uuidMap: [string, string][]
  initialContextTokens?: number
  usedNativeForkAnchor?: true
}
export function parseRemoteAgentForkResult(value: unknown): RemoteAgentForkResult {
  const record = recordOf(value)
  return {
    newSdkSessionId: forkIdOf(record.newSdkSessionId),
    uuidMap: listOf(record.uuidMap, MAX_FORK_PAIRS).map((pair): [string, string] => {
      const [before, after] = listOf(pair, 2, 2)
      return [forkIdOf(before), forkIdOf(after)]
    }),
    ...(record.initialContextTokens !== undefined && { initialContextTokens: countOf(record.initialContextTokens) }),
    ...flagsOf(record, ['usedNativeForkAnchor']),
  }
}

export interface RemoteAgentReshareEntry {
  key: string
  name: string
  avatar?: string
}
export function reshareEntry(value: unknown): RemoteAgentReshareEntry {
  const { key, name, avatar } = recordOf(value)
  // The length is measured after trimming, and a name that isn't a string becomes empty text,
  // which misses the minimum of 1 and throws.
  const trimmed = textOf(typeof name === 'string' ? name.trim() : '', REMOTE_AGENT_MAX_RESHARE_NAME_LENGTH, 1)
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what the test is for
  if (/[\u0000-\u001f\u007f]/.test(trimmed)) refuse()
  // An avatar that is no https address is dropped while the entry stays. canParse goes first
  // because the URL constructor throws on bad text.
  const url = typeof avatar === 'string' && URL.canParse(avatar) ? new URL(avatar) : null
  return {
    key: matchOf(key, REMOTE_AGENT_RESHARE_KEY_PATTERN),
    name: trimmed,
    ...(url?.protocol === 'https:' && { avatar: url.href }),
  }
}

export interface RemoteAgentReshareBatch {
  id: string
  index: number
  count: number
}
export function reshareBatch(value: unknown): RemoteAgentReshareBatch {
  const { id, index, count: total } = recordOf(value)
  // Count is checked first because it limits index: a count of 3 allows 0, 1 and 2, and the
  // minimum of 1 keeps that limit from falling below 0.
  const count = countOf(total, undefined, 1)
  return { id: matchOf(id, REMOTE_AGENT_BATCH_ID_PATTERN), index: countOf(index, count - 1), count }
}

export interface RemoteAgentReshareResult {
  entries: { key: string; state: (typeof REMOTE_AGENT_RESHARE_STATES)[number] }[]
  batch?: RemoteAgentReshareBatch
}
/** `asked` names the keys of the request: answers to others are left out. */
export function parseRemoteAgentReshareResult(value: unknown, asked?: ReadonlySet<string>): RemoteAgentReshareResult {
  const record = recordOf(value)
  const seen = new Set<string>()
  const entries = listOf(record.entries, REMOTE_AGENT_MAX_RESHARE_ENTRIES).flatMap((item) => {
    const { key, state } = asRecord(item) ?? {}
    if (typeof key !== 'string' || !REMOTE_AGENT_RESHARE_KEY_PATTERN.test(key)) return []
    // The duplicate test precedes the state test, so a repeated key ends the parse even if its
    // first entry had no known state.
    if (seen.has(key)) refuse()
    seen.add(key)
    const isKnown = REMOTE_AGENT_RESHARE_STATES.some((known) => known === state)
    // Without asked, the optional call gives undefined, which differs from false and lets the key
    // through. oneOf can't throw here; it narrows the type.
    return isKnown && asked?.has(key) !== false ? [{ key, state: oneOf(state, REMOTE_AGENT_RESHARE_STATES) }] : []
  })
  return { entries, ...(record.batch !== undefined && { batch: reshareBatch(record.batch) }) }
}
