import { matches, readName } from '../read-record.ts'

const LABEL = /^[a-zA-Z0-9](?:[a-zA-Z0-9-]{0,61}[a-zA-Z0-9])?$/

/** A host name, or "*." and the end of many. */
export function isValidWispNetworkHostPattern(pattern: unknown): pattern is string {
  const labels = readName(pattern, 253)?.replace(/^\*\./, '').split('.')
  if (!labels || labels.length < 2 || labels.every((label) => /^\d+$/.test(label))) return false
  return labels.every((label) => matches(LABEL, label))
}

/** The host stands in the list, by its name or by one of the endings. */
export const isHostCovered = (host: string, patterns: readonly string[]): boolean =>
  patterns.some(
    (pattern) =>
      pattern === host ||
      (pattern.startsWith('*.') && host.length > pattern.length - 1 && host.endsWith(pattern.slice(1))),
  )
