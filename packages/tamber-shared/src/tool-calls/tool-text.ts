import { cutUnits } from '../cut-text.ts'

/** "create__new_issue" reads "create new issue". */
export function humanizeToolToken(text: string): string {
  return text.replace(/_+/g, ' ').replace(/\s+/g, ' ').trim()
}

/** Trimmed, and cut with three full stops when longer than the limit. */
export function truncateToolText(text: string, limit: number): string {
  const trimmed = text.trim()
  return trimmed.length <= limit ? trimmed : `${cutUnits(trimmed, limit - 3).trimEnd()}...`
}
