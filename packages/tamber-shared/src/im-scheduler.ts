/*
 * Checks the frames by which schedulers ask (probe) and answer (advertisement) which binding they
 * hold. isImSchedulerFrame first settles the kind, then the channel list, the runtime and the
 * gaps, and measures the whole as JSON last. The guards are strict: a member that a shape doesn't
 * name makes it invalid, so a new member must be added to the guard as well as to the type.
 */
import { hasOnly, isRecord, type PlainRecord } from './is-record.ts'
import { matches } from './read-record.ts'

/** Devices tell one another which chat identity their scheduler is bound to, so that only one of them serves it. */
export const IM_SCHEDULER_PUSH_CHANNEL = 'zephyn:discord-scheduler:v1'
export const MAX_RUNTIME_GAPS = 8
/**
 * Counted in characters of the JSON text, not in bytes.
 */
const MAX_FRAME_LENGTH = 8192

export interface SchedulerChannelIdentity {
  channel: 'discord'
  identity: string
}
export interface SchedulerChannelBinding extends SchedulerChannelIdentity {
  bindingGeneration: string
}
export interface SchedulerRuntimeFrame {
  identity: string
  bindingGeneration: string
  generation: string
  state: 'active' | 'dirty' | 'clean'
  /**
   * Allowed only while the state is active, and never equal to the frame's own generation.
   */
  predecessor?: string
}
interface ImSchedulerFrameBase {
  sentAt: number
  /**
   * Empty or a single binding; two are refused even when they differ.
   */
  channels: SchedulerChannelBinding[]
  runtime?: SchedulerRuntimeFrame
  /**
   * Dirty frames only, at most MAX_RUNTIME_GAPS, none twice.
   */
  runtimeGaps?: SchedulerRuntimeFrame[]
}
export type ImSchedulerFrame =
  | (ImSchedulerFrameBase & { kind: 'probe'; nonce: string })
  | (ImSchedulerFrameBase & { kind: 'advertisement'; inReplyTo?: string })

/**
 * 17 to 20 digits, the first not 0. It has to stay text, since a JavaScript number can't hold that
 * many digits exactly.
 */
const isIdentity = (value: unknown) => matches(/^[1-9][0-9]{16,19}$/, value)
const isToken = (value: unknown) => matches(/^[A-Za-z0-9_-]{16,64}$/, value)
const isGeneration = (value: unknown) => matches(/^[a-f0-9]{32}$/, value)

export function isSchedulerChannelIdentity(value: unknown): value is SchedulerChannelIdentity {
  return isRecord(value) && Object.keys(value).length === 2 && value.channel === 'discord' && isIdentity(value.identity)
}

export function isSchedulerChannelBinding(value: unknown): value is SchedulerChannelBinding {
  // With exactly three members a binding doesn't pass isSchedulerChannelIdentity, which wants two.
  if (!isRecord(value) || Object.keys(value).length !== 3) return false
  return value.channel === 'discord' && isIdentity(value.identity) && isToken(value.bindingGeneration)
}

export function isSchedulerRuntimeFrame(value: unknown): value is SchedulerRuntimeFrame {
  if (!isRecord(value)) return false
  if (!hasOnly(value, ['identity', 'bindingGeneration', 'generation', 'state', 'predecessor'])) return false
  const { identity, bindingGeneration, generation, state, predecessor } = value
  if (!isIdentity(identity) || !isToken(bindingGeneration) || !isGeneration(generation)) return false
  if (state !== 'active' && state !== 'dirty' && state !== 'clean') return false
  return predecessor === undefined || (state === 'active' && isGeneration(predecessor) && predecessor !== generation)
}

export function isImSchedulerFrame(value: unknown): value is ImSchedulerFrame {
  if (!isRecord(value) || !Number.isFinite(value.sentAt)) return false
  // Missing gaps count as an empty list; null is not replaced and fails the list check below.
  const { kind, nonce, channels, runtime, runtimeGaps = [], inReplyTo } = value
  const common = ['kind', 'sentAt', 'channels', 'runtime', 'runtimeGaps']
  // The names differ by kind, so a probe with inReplyTo fails although that member is valid in an
  // advertisement.
  const isProbe = kind === 'probe' && hasOnly(value, [...common, 'nonce']) && isToken(nonce)
  const isAdvertisement =
    kind === 'advertisement' &&
    hasOnly(value, [...common, 'inReplyTo']) &&
    (inReplyTo === undefined || isToken(inReplyTo))
  if (!isProbe && !isAdvertisement) return false
  if (!Array.isArray(channels) || channels.length > 1 || !channels.every(isSchedulerChannelBinding)) return false
  if (runtime !== undefined && !isSchedulerRuntimeFrame(runtime)) return false
  return Array.isArray(runtimeGaps) && areGaps(runtimeGaps) && isShort(value)
}

function areGaps(gaps: unknown[]): boolean {
  if (gaps.length > MAX_RUNTIME_GAPS) return false
  // Whatever is malformed or not dirty drops out here, and the shorter list then fails the
  // comparison of lengths below.
  const frames = gaps.filter(isSchedulerRuntimeFrame).filter((gap) => gap.state === 'dirty')
  // None of the three parts can contain a blank, so two different gaps never join to the same
  // name.
  const names = frames.map((gap) => [gap.identity, gap.bindingGeneration, gap.generation].join(' '))
  return frames.length === gaps.length && new Set(names).size === gaps.length
}

function isShort(frame: PlainRecord): boolean {
  try {
    return JSON.stringify(frame).length <= MAX_FRAME_LENGTH
  } catch {
    return false
  }
}
