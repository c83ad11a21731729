/** What a computer answers instead of a result. The code stands in the message too, since texts travel further. */
export class Refusal extends Error {
  readonly code: string

  constructor(code: string, text: string) {
    super(`[${code}] ${text}`)
    this.code = code
  }
}

export const invalidRequest = (text: string) => new Refusal('INVALID_REQUEST', text)
export const unknownId = (what: string) => new Refusal('NOT_FOUND', `No such ${what}`)
export const outdated = (text: string) => new Refusal('PRECONDITION_FAILED', text)
export const conflict = (text: string) => new Refusal('CONFLICT', text)

export function refusalOf(error: unknown): { code: string; message: string } {
  if (error instanceof Refusal) return { code: error.code, message: error.message }
  return { code: 'IPC_ERROR', message: error instanceof Error ? error.message : String(error) }
}
