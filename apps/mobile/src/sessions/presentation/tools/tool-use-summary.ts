/*
 * Writes a tool call as its name and one argument in brackets, chosen by a table of tool names and
 * shortened when long.
 */
import { jsonText } from 'tamber-shared/conversation/message-text'
import { cutUnits } from 'tamber-shared/cut-text'
import { asRecord } from '@/lib/read-record'

/**
 * Names are matched with their case: `Read` may use either key, `read` only `path`. A tool that is
 * not listed gets empty brackets.
 */
const ARGUMENT_KEYS = new Map<string, readonly string[]>([
  ['Read', ['file_path', 'path']],
  ['Edit', ['file_path']],
  ['Write', ['file_path']],
  ...['Bash', 'bash'].map((name) => [name, ['command']] as const),
  ...['Glob', 'Grep', 'grep', 'find'].map((name) => [name, ['pattern']] as const),
  ...['read', 'edit', 'write', 'ls'].map((name) => [name, ['path']] as const),
])
const ARGUMENT_LENGTH = 60

/** A call in one line, as `Read(src/a.ts)`. */
export function formatPayloadToolUseSummary(toolName: string, input: unknown): string {
  const record = asRecord(input)
  // Missing, null and empty values are passed over, while 0 and `false` still count.
  const key = ARGUMENT_KEYS.get(toolName)?.find((name) => (record?.[name] ?? '') !== '')
  if (!record || !key) return `${toolName}()`
  const value = record[key]
  const argument = typeof value === 'object' ? jsonText(value) : String(value)
  // Leaves 57 units for the text, so that the dots fit within 60; an argument of exactly 60 stays
  // whole.
  return `${toolName}(${argument.length > ARGUMENT_LENGTH ? `${cutUnits(argument, ARGUMENT_LENGTH - 3)}...` : argument})`
}
