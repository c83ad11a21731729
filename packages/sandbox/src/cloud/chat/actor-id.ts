import { createHash } from 'node:crypto'

/** The chat service knows people by ids of its own. */
export function chatActorId(accountId: string): string {
  const hex = createHash('sha256').update(`chat actor ${accountId}`).digest('hex')
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-4${hex.slice(13, 16)}-a${hex.slice(17, 20)}-${hex.slice(20, 32)}`
}
