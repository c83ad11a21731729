/*
 * Holds the shapes and defaults of a goal's limits and the pure functions that read, check and
 * format them. Input from outside arrives as unknown values or text and leaves as a typed object,
 * or as null when it cannot be used. The presets also define which limit names the link parser
 * knows.
 */
import { asRecord, parseJson, readName, readNumber } from '@/lib/read-record'

/** Null stands for no limit. */
export type GoalLimits = {
  maxTurns: number | null
  budgetTokens: number | null
  noProgressLimit: number | null
}
export interface GoalRequest {
  objective: string
  limits?: GoalLimits
}

/** How far a goal got, as its computer tells it. */
export interface SessionGoal {
  status: string
  objective: string
  turnsUsed: number
  maxTurns: number | null
  tokensUsed: number
  budgetTokens: number | null
  lastReason: string | null
}

/**
 * Only a missing status makes the goal unreadable. Unreadable counts become 0, while an unreadable
 * maximum becomes null and so reads as no limit.
 */
export function readSessionGoal(value: unknown): SessionGoal | null {
  const record = asRecord(value)
  const status = readName(record?.status)
  if (!record || !status) return null
  return {
    status,
    objective: readName(record.objective) ?? '',
    turnsUsed: readNumber(record.turnsUsed) ?? 0,
    maxTurns: readNumber(record.maxTurns),
    tokensUsed: readNumber(record.tokensUsed) ?? 0,
    budgetTokens: readNumber(record.budgetTokens),
    lastReason: readName(record.lastReason),
  }
}

export const DEFAULT_GOAL_LIMITS: GoalLimits = { maxTurns: null, budgetTokens: null, noProgressLimit: 3 }
export const GOAL_LIMIT_PRESETS: Record<keyof GoalLimits, readonly number[]> = {
  maxTurns: [10, 20, 50, 100],
  budgetTokens: [500_000, 1_000_000, 2_000_000, 5_000_000],
  noProgressLimit: [2, 3, 5],
}

/**
 * Taken from the presets, whose type demands each key of GoalLimits, so a new limit is also read
 * from links.
 */
const LIMITS = Object.keys(GOAL_LIMIT_PRESETS) as (keyof GoalLimits)[]

/**
 * Never rounds, so a preset keeps its exact value: 5,000,000 gives "5M", but 1,500,000 is no whole
 * number of millions and gives "1500K".
 */
export function formatTokenPreset(tokens: number): string {
  if (tokens % 1_000_000 === 0) return `${tokens / 1_000_000}M`
  return tokens % 1_000 === 0 ? `${tokens / 1_000}K` : String(tokens)
}

/** Tokens that were really used, rounded to what can be read at a glance. */
export function formatUsedTokens(tokens: number): string {
  // One decimal, dropped when it is zero: 1,250,000 gives "1.3M" and 2,000,000 gives "2M".
  if (tokens >= 1_000_000) return `${(tokens / 1_000_000).toFixed(1).replace(/\.0$/, '')}M`
  return tokens >= 1_000 ? `${Math.round(tokens / 1_000)}K` : String(tokens)
}

/** Limits that came with a link; null when any of them makes no sense. */
export function parseGoalLimitsRouteParam(text: string | null | undefined): GoalLimits | null {
  const record = asRecord(parseJson(text ?? ''))
  // At least one known limit has to be named, so an object with only other keys counts as no
  // limits at all.
  if (!record || !LIMITS.some((name) => Object.hasOwn(record, name))) return null
  const limits: GoalLimits = { maxTurns: null, budgetTokens: null, noProgressLimit: null }
  for (const name of LIMITS) {
    // An absent limit means no limit here, not the default: with only maxTurns given,
    // noProgressLimit becomes null rather than 3.
    const value = record[name] ?? null
    // Zero, negative numbers, fractions and numbers written as text all refuse the whole set, so
    // no half-read limits get out.
    if (value !== null && !(Number.isInteger(value) && (value as number) > 0)) return null
    limits[name] = value as number | null
  }
  return limits
}

export type GoalCommand = { action: 'open-dialog' } | { action: 'clear' } | { action: 'set'; objective: string }
/**
 * Compared with the whole argument in lower case: " STOP " clears the goal, while "Stop the build"
 * is an objective.
 */
const CLEARING = ['clear', 'stop', 'off', 'cancel', 'reset', 'none']

/** What stands behind "/goal". */
export function parseGoalCommand(argument: string): GoalCommand {
  const objective = argument.trim()
  if (!objective) return { action: 'open-dialog' }
  return CLEARING.includes(objective.toLowerCase()) ? { action: 'clear' } : { action: 'set', objective }
}
