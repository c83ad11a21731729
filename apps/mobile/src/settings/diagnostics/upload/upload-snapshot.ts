/*
 * Turns the recorded events into one JSON request to the log service and reports the outcome as a
 * value. The order is target, consent, snapshot, code, body, size, consent again, send, and the
 * first step that fails decides the `kind`. Device and network access come in through the input,
 * so the steps hold no state between calls.
 */
import { type DiagnosticEvent, restoreDiagnosticEvents } from '../debug-record'
import { drawUploadCode } from './upload-code'
import { type DiagnosticUploadTarget, parseDiagnosticUploadTarget } from './upload-target'

export type DiagnosticUploadResult =
  | { kind: 'uploaded'; uploadCode: string; count: number }
  | { kind: 'unavailable' | 'consentRequired' | 'empty' | 'failed' }

export interface DiagnosticUploadInput {
  rawTarget: string
  region: string
  consent: () => Promise<boolean>
  /**
   * Typed `unknown` because the stored events may be damaged; `restoreDiagnosticEvents` keeps
   * those it can read.
   */
  snapshot: () => Promise<unknown>
  randomBytes: (count: number) => Uint8Array
  fetch: (url: string, init: RequestInit) => Promise<Pick<Response, 'status'>>
  appVersion: string
  platform: string
  osVersion: string
}

/**
 * Applies to the whole body, tags and envelope included; exactly 1,048,576 bytes still pass.
 */
const MAX_BODY_BYTES = 1024 * 1024
const TIMEOUT_MS = 20_000
const MAX_VERSION_LENGTH = 80

/** Sends the events once, under a code by which support finds them. Never rejects. */
export async function uploadDiagnosticSnapshot(input: DiagnosticUploadInput): Promise<DiagnosticUploadResult> {
  const target = parseDiagnosticUploadTarget(input.rawTarget, input.region)
  if (!target) return { kind: 'unavailable' }
  try {
    // Asked before the snapshot is touched, so a refusal means that no event is read.
    if (!(await input.consent())) return { kind: 'consentRequired' }
    const events = restoreDiagnosticEvents(await input.snapshot())
    if (events.length === 0) return { kind: 'empty' }
    const uploadCode = drawUploadCode(target.region, input.randomBytes)
    if (!uploadCode) return { kind: 'failed' }
    const body = buildBody(input, target, uploadCode, events)
    // Bytes, not characters: one Chinese character adds 1 to `length` but 3 here. The same number
    // goes into the size header.
    const size = new TextEncoder().encode(body).length
    if (size > MAX_BODY_BYTES) return { kind: 'failed' }
    // It may have been taken back meanwhile.
    if (!(await input.consent())) return { kind: 'consentRequired' }
    const isTaken = await send(input.fetch, target, body, size)
    return isTaken ? { kind: 'uploaded', uploadCode, count: events.length } : { kind: 'failed' }
  } catch {
    return { kind: 'failed' }
  }
}

/**
 * The code stands in the tags and in each record, so a single record can be found by it. An `at`
 * that is no valid date makes `toISOString` throw, which the caller turns into `failed`.
 */
function buildBody(
  { appVersion, osVersion, platform }: DiagnosticUploadInput,
  { region }: DiagnosticUploadTarget,
  uploadCode: string,
  events: readonly DiagnosticEvent[],
): string {
  return JSON.stringify({
    __topic__: 'zephyn-client-log',
    __source__: 'mobile',
    __tags__: {
      uploadCode,
      region,
      reason: 'manual',
      appVersion: appVersion.slice(0, MAX_VERSION_LENGTH),
      platform: platform === 'ios' ? 'ios' : 'android',
      osVersion: osVersion.slice(0, MAX_VERSION_LENGTH),
    },
    __logs__: events.map(({ at, event, fields }) => ({
      ts: new Date(at).toISOString(),
      level: 'info',
      src: 'mobile',
      scope: 'mobile-diagnostics',
      msg: JSON.stringify({ event, ...fields }),
      uploadCode,
    })),
  })
}

/**
 * Resolves to false for a status outside 200 to 299; a network error, a redirect or the abort
 * after 20 seconds rejects instead, and the caller's `catch` handles it.
 */
async function send(
  fetch: DiagnosticUploadInput['fetch'],
  { project, endpointHost, logstore }: DiagnosticUploadTarget,
  body: string,
  size: number,
): Promise<boolean> {
  const limit = new AbortController()
  const timer = setTimeout(() => limit.abort(), TIMEOUT_MS)
  try {
    const { status } = await fetch(`https://${project}.${endpointHost}/logstores/${logstore}/track`, {
      method: 'POST',
      headers: {
        'Content-Type': 'application/json',
        'x-log-apiversion': '0.6.0',
        'x-log-bodyrawsize': String(size),
      },
      body,
      credentials: 'omit',
      redirect: 'error',
      signal: limit.signal,
    })
    return status >= 200 && status <= 299
  } finally {
    // Also runs after a rejection, so no timer outlives its request.
    clearTimeout(timer)
  }
}
