/*
 * Turns an unknown value into one of four credential requests, or throws an error with a code. The
 * operation and version are checked first and have a code of their own; whatever then fits no kind
 * falls through to the last line. Each result is built anew from checked members, so extra ones
 * are dropped.
 */
import { isRecord } from '../is-record.ts'

/** How a phone that keeps a computer's password for it asks to unlock that computer. */
export type RemoteCredentialRequest = { op: 'credential'; version: 1 } & (
  | { kind: 'prepare'; setup: boolean }
  | { kind: 'status' }
  | { kind: 'open'; offer: string; descriptor?: string }
  | { kind: 'exchange'; handle: string; ciphertext: string }
)

const MAX_OFFER = 4096
const MAX_CIPHERTEXT = 2_097_152
const HANDLE = /^[a-f0-9-]{36}$/

const fail = (code: string): never => {
  throw Object.assign(new Error(`[${code}] This request cannot be used`), { code })
}
const isText = (value: unknown, max: number): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= max

/** Throws the code that the phone understands. */
export function parseRemoteCredentialRequest(value: unknown): RemoteCredentialRequest {
  if (!isRecord(value) || value.op !== 'credential' || value.version !== 1)
    return fail('DESKTOP_AUTHENTICATION_REQUIRED')
  const { kind, setup, offer, descriptor, handle, ciphertext } = value
  const common = { op: 'credential', version: 1 } as const
  if (kind === 'status') return { ...common, kind }
  if (kind === 'prepare' && typeof setup === 'boolean') return { ...common, kind, setup }
  if (kind === 'open' && isText(offer, MAX_OFFER)) {
    if (descriptor === undefined) return { ...common, kind, offer }
    // An empty descriptor is not the same as a missing one: it fails here and falls through to
    // CREDENTIAL_INVALID_MESSAGE.
    if (isText(descriptor, MAX_OFFER)) return { ...common, kind, offer, descriptor }
  }
  // The handle is turned into text both for the test and for the result, so what was tested is
  // what goes out.
  if (kind === 'exchange' && HANDLE.test(String(handle)) && isText(ciphertext, MAX_CIPHERTEXT))
    return { ...common, kind, handle: String(handle), ciphertext }
  return fail('CREDENTIAL_INVALID_MESSAGE')
}
