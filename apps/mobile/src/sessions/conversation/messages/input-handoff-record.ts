/*
 * Reads the one-line record of how an input handoff ended and picks the text that tells it.
 * `parseInputHandoffEndRecord` turns the line into a record or null, and
 * `inputHandoffRecordMessage` turns the record into a text key with its values. Hosts are taken
 * from the origin separately.
 */
import { UI_ACTION_TRIGGER_PREFIX } from 'tamber-shared/conversation/synthetic-triggers'
import { cutUnits } from 'tamber-shared/cut-text'
import { parseUrl } from '@/lib/parse-url'
import { parseJson, readInteger, readOneOf, readText } from '@/lib/read-record'

/** How a request to type something on another screen ended. */
export interface InputHandoffEndRecord {
  status: 'succeeded' | 'cancelled' | 'failed' | 'expired'
  nothingToFill: boolean
  steps: number
  origin?: string
  app?: string
  answeredOn?: { kind: 'this_computer' | 'phone' | 'another_device' } | { kind: 'named'; name: string }
}

export const INPUT_HANDOFF_ENDED_PREFIX = '[Input handoff ended]'
/**
 * Matches a whole JSON string, escaped quotes included, so a quote inside a name does not end it
 * early.
 */
const QUOTED = String.raw`("(?:[^"\\]|\\.)*")`

/** Reads the line that a computer writes when a handoff ends; null for any other text. */
export function parseInputHandoffEndRecord(text: string): InputHandoffEndRecord | null {
  const line = text.startsWith(UI_ACTION_TRIGGER_PREFIX) ? text.slice(UI_ACTION_TRIGGER_PREFIX.length) : text
  if (!line.startsWith(INPUT_HANDOFF_ENDED_PREFIX)) return null
  const fields = line.slice(INPUT_HANDOFF_ENDED_PREFIX.length)
  // Takes the first match after a space: ` status=succeeded steps=3` gives `succeeded` and `3`.
  const field = (pattern: string) => new RegExp(` ${pattern}`).exec(fields)?.[1]
  const quoted = (name: string) => {
    const json = new RegExp(`(?:^| )${name}=${QUOTED}`).exec(fields)?.[1]
    return (json && readText(parseJson(json))?.trim()) || undefined
  }
  const status = readOneOf(field('status=(\\w+)'), ['succeeded', 'cancelled', 'failed', 'expired'])
  const steps = readInteger(Number(field('steps=(\\d+)')), 0)
  // Both fields are required; the others may be absent.
  if (!status || steps === null) return null
  // Drops one full stop at the end, which the pattern would otherwise take as part of the origin.
  const origin = field('origin=([^\\s"]+)')?.replace(/\.$/, '')
  const app = quoted('app')
  const place = readOneOf(field('answered_on=(\\w+)\\b'), ['this_computer', 'phone', 'another_device'])
  // A bare word names a kind of device and a quoted string a device's own name, so
  // `answered_on="Desk"` ends up as `named`.
  const name = place ? undefined : quoted('answered_on')
  return {
    ...{ status, nothingToFill: field('failure=(nothing_to_fill)\\b') !== undefined, steps },
    ...(origin && { origin: cutUnits(origin, 300) }),
    ...(app && { app: cutUnits(app, 200) }),
    ...(place ? { answeredOn: { kind: place } } : name && { answeredOn: { kind: 'named' as const, name } }),
  }
}

/** The end of the text key that says in one line how the handoff ended, with its values. */
export function inputHandoffRecordMessage(record: InputHandoffEndRecord): {
  key: string
  params?: { count: number; device?: string }
} {
  const { status, nothingToFill, steps: count, answeredOn } = record
  // Comes before the check of the status, so it holds for any outcome.
  if (nothingToFill) return { key: 'nothingToFill' }
  if (status !== 'succeeded') return { key: status }
  // Without a step or a known device there is nothing to count or name; two steps on the phone
  // give `donePhone` with a count of 2.
  if (count < 1 || !answeredOn) return { key: 'done' }
  if (answeredOn.kind === 'named') return { key: 'doneOn', params: { count, device: answeredOn.name } }
  const keys = { this_computer: 'doneHost', phone: 'donePhone', another_device: 'doneElsewhere' }
  return { key: keys[answeredOn.kind], params: { count } }
}

/** With its port, if it names one. */
export const inputHandoffRecordHost = (origin: string | undefined): string | undefined =>
  parseUrl(origin ?? '')?.host || undefined
