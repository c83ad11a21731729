import { isRecord } from 'tamber-shared/is-record'
import { invalidParams } from '../../server/reply.ts'

/** Of a request whose signature covers the body as it came. */
export function parseBody(body: Buffer): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(body.toString())
    if (isRecord(value)) return value
  } catch {
    // Refused below.
  }
  throw invalidParams('The body must be a JSON object')
}
