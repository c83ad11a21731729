import type { MessageRow } from 'tamber-shared/records'
import { asRecord, own, readMoment, readName, readNumber, readText } from '@/lib/read-record'

/** What rows say of tool calls. Hosts write these members beside the content or inside it; the former wins. */

export function toolNameOf(row: MessageRow): string {
  const content = asRecord(row.content)
  return readText(row.toolName) ?? readText(content?.toolName) ?? readText(content?.name) ?? ''
}

export function toolUseIdOf(row: MessageRow): string | undefined {
  const content = asRecord(row.content)
  return readName(row.toolUseId) ?? readName(content?.toolUseId) ?? readName(content?.id) ?? undefined
}

export const toolInputOf = (row: MessageRow): unknown =>
  Object.hasOwn(row, 'toolInput') ? row.toolInput : asRecord(row.content)?.input

export function toolResultTextOf(row: MessageRow): string | undefined {
  const content = asRecord(row.content)
  const texts = [row.content, content?.content, content?.result, content?.text]
  return texts.find((text) => typeof text === 'string')
}

/** Whether the row holds the last state of its plan, and since when. */
export function planRowSealOf(row: MessageRow | undefined): { sealed: boolean; sealedAtMs?: number } {
  if (!row) return { sealed: false }
  const content = asRecord(row.content)
  const { terminalPlanSnapshot: sealed = content?.terminalPlanSnapshot } = row
  if (sealed !== true) return { sealed: false }
  const times = [row.terminalPlanAtMs, content?.terminalPlanAtMs]
  const sealedAtMs = times.find((time) => typeof time === 'number')
  return { sealed: true, ...(sealedAtMs !== undefined && { sealedAtMs }) }
}

export function parseThinking(row: MessageRow): { durationMs?: number; redacted: boolean } {
  const content = asRecord(row.content)
  const durationMs = readNumber(content && own(content, 'durationMs'))
  return { ...(durationMs !== null && { durationMs }), redacted: content?.isRedacted === true }
}

/** Milliseconds since the epoch; null for a text that is no time. */
export function timeOfText(text: unknown): number | null {
  return typeof text === 'string' ? readMoment(text) : null
}

export function laterOf(...times: (number | null)[]): number | null {
  const known = times.filter((time) => time !== null)
  return known.length > 0 ? Math.max(...known) : null
}
