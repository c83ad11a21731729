/*
 * Reads the card of a turn that was taken up again automatically and works out how its row looks.
 * The unknown card data becomes a checked record, and from that come the state, a short summary
 * and whether the row can be opened. Two small helpers serve the row itself: one flips it open or
 * shut, the other tells whether its turn still runs.
 */
import { cutUnits, ellipsize } from 'tamber-shared/cut-text'
import { asRecord, readNumber, readOneOf, readText } from '@/lib/read-record'
import { redactSensitiveText } from '@/lib/redaction'

const CAUSES = ['usage-limit', 'auth', 'unavailable', 'overload', 'failed'] as const
export type InterruptionCause = (typeof CAUSES)[number]

/** Why and how a computer took up a turn again by itself. */
export interface MobileAutoResumeInfo {
  usageLimitReset?: true
  agentSwitch?: { from: string; to: string; cause: InterruptionCause }
  agentReconnect?: { computer: string }
  groupSwitch?: { cause: InterruptionCause }
  groupSwitchPending?: { cause: InterruptionCause }
  error?: string
  attempt?: number
  maxAttempts?: number
  sessionTotal?: number
  outcome?: 'succeeded' | 'failed'
}
export interface MobileAutoResumePresentation {
  info: MobileAutoResumeInfo
  state: 'separator' | 'live' | 'neutral' | 'succeeded' | 'failed'
  summary?: string
  hasProgress: boolean
  canExpand: boolean
}

const MAX_NAME_LENGTH = 128
const MAX_SUMMARY_LENGTH = 72
/**
 * A missing name becomes an empty text, which the agent switch below takes as absent.
 */
const name = (value: unknown) => cutUnits(readText(value) ?? '', MAX_NAME_LENGTH)

function readCause(value: unknown): { cause: InterruptionCause } | null {
  const cause = readOneOf(asRecord(value)?.cause, CAUSES)
  return cause && { cause }
}

export function readMobileAutoResumeInfo(cardData: unknown): MobileAutoResumeInfo {
  const data = asRecord(cardData) ?? {}
  const info: MobileAutoResumeInfo = {}
  if (data.reason === 'usage-limit-reset') info.usageLimitReset = true
  const agents = asRecord(data.agentSwitch)
  const [from, to, switched] = [name(agents?.from), name(agents?.to), readCause(agents)]
  // A switch is told only when both names and a known cause are there. A reconnect below is kept
  // even without a computer's name.
  if (from && to && switched) info.agentSwitch = { from, to, ...switched }
  const reconnect = asRecord(data.agentReconnect)
  if (reconnect) info.agentReconnect = { computer: name(reconnect.computer) }
  for (const field of ['groupSwitch', 'groupSwitchPending'] as const) {
    const cause = readCause(data[field])
    if (cause) info[field] = cause
  }
  const error = readText(data.error)
  // While a group switch is pending, the error is held back, so the row shows neither a summary
  // nor an error to expand.
  if (error?.trim() && !info.groupSwitchPending) info.error = error
  for (const field of ['attempt', 'maxAttempts', 'sessionTotal'] as const) {
    const figure = readNumber(data[field])
    // Figures of zero or less are dropped, and after a usage limit reset all three are, so such a
    // row has no progress to show.
    if (figure !== null && figure > 0 && !info.usageLimitReset) info[field] = figure
  }
  const outcome = readOneOf(data.outcome, ['succeeded', 'failed'])
  if (outcome) info.outcome = outcome
  return info
}

/** The first sentence of what went wrong. */
export function summarizeMobileInterruption(errorText?: string): string | undefined {
  // Secrets are taken out of the whole text before it is shortened, since one cut in half might no
  // longer be recognised.
  const text = redactSensitiveText(errorText ?? '')
    .replace(/^\s*API Error:/i, '')
    .replace(/\s+/g, ' ')
    .trim()
  if (text === '') return undefined
  // The mark must be followed by white space or the end, so a point inside a number does not
  // count: "Failed after 1.5 s. Retrying" gives "Failed after 1.5 s."
  const end = /[.。!?！？](?=\s|$)/.exec(text)
  return ellipsize(end ? text.slice(0, end.index + 1) : text, MAX_SUMMARY_LENGTH)
}

const hasProgress = ({ attempt, maxAttempts }: MobileAutoResumeInfo) =>
  attempt !== undefined && maxAttempts !== undefined

export function canExpandMobileAutoResume(info: MobileAutoResumeInfo): boolean {
  return info.error !== undefined || hasProgress(info) || info.sessionTotal !== undefined
}

/**
 * The card's own live flag and the caller's inFlight both lead to the live state, but a known
 * outcome goes before either.
 */
export function getMobileAutoResumePresentation(cardData: unknown, inFlight = false): MobileAutoResumePresentation {
  const info = readMobileAutoResumeInfo(cardData)
  const isLive = asRecord(cardData)?.live === true
  const canExpand = canExpandMobileAutoResume(info)
  const base = { info, hasProgress: hasProgress(info), canExpand }
  // A card with nothing to tell is a mere separator. inFlight is not asked here, so it cannot turn
  // such a card into a live row.
  if (!info.usageLimitReset && !isLive && !canExpand && !info.outcome) return { ...base, state: 'separator' }
  const summary = summarizeMobileInterruption(info.error)
  return { ...base, state: info.outcome ?? (isLive || inFlight ? 'live' : 'neutral'), ...(summary && { summary }) }
}

/**
 * A row that cannot be expanded always comes out closed, even if it was open before.
 */
export const toggleMobileAutoResumeExpanded = (expanded: boolean, canExpand: boolean): boolean => canExpand && !expanded

/** Whether the turn that a row took up again still runs. Older hosts don't name the row; there it is the last input. */
export function isMobileAutoResumeRowInFlight(facts: {
  isContinuationTurnOwner: boolean
  tamberTurnRunning: boolean
  isLastUserInput: boolean
  projectionCapability: 'supported' | 'legacy' | 'unknown'
}): boolean {
  if (facts.isContinuationTurnOwner) return true
  // For a supported or unknown capability, being the last input proves nothing, and the row counts
  // as finished unless it owns the turn.
  return facts.projectionCapability === 'legacy' && facts.tamberTurnRunning && facts.isLastUserInput
}
