/*
 * Runs the parsers on small records and pins down which faults they forgive and which end the
 * parse. The first test expects unfit optional parts to vanish, the table of refusals expects the
 * shared error for its entries, and the last table covers lines of a run that are unknown or
 * incomplete yet readable.
 */
import { describe, expect, it } from 'vitest'
import {
  parseRemoteAgentCaps,
  parseRemoteAgentForkResult,
  parseRemoteAgentPollResult,
  parseRemoteAgentReadResult,
  parseRemoteAgentReshareResult,
} from './remote-agent-host.ts'
import {
  parseRemoteAgentReply,
  parseRemoteAgentStreamItem,
  payload,
  pushFrames,
  reverseRequest,
} from './remote-agent-run.ts'

/**
 * Valid as it stands: a payload limit of 0 is accepted, while the same value for maxRuns is
 * refused below.
 */
const caps = { version: 1, agents: [], maxRuns: 2, uploadChunkBytes: 1_024, maxPayloadBytes: 0 }

it('keeps of a computer’s abilities what it understands', () => {
  // 'yes' isn't exactly true, so codex stays but is unavailable; the unlisted kind and null
  // disappear.
  const agents = [{ kind: 'codex', available: 'yes' }, { kind: 'other', available: true }, null]
  const skills = { digests: { good: 'a'.repeat(64), bad: 'x' } }
  // The 1 is not true and -1 lies below the range, so neither member may appear in the result.
  const given = { ...caps, agents, nativeFork: true, guestRelay: 1, idleReclaimMinutes: -1, managedSkills: skills }
  expect(parseRemoteAgentCaps(given)).toEqual({
    ...{ ...caps, agents: [{ kind: 'codex', available: false }], nativeFork: true },
    managedSkills: { digests: { good: 'a'.repeat(64) } },
  })
})

/**
 * Passes without a body, so in the cases that spread it the overridden field is what throws.
 */
const http = { type: 'http', method: 'GET', path: '/v1', headers: [['accept', '*/*']] }
/**
 * Returns a function, since toThrow has to make the failing call itself.
 */
const item = (value: object) => () => parseRemoteAgentStreamItem(JSON.stringify(value))
describe('refuses whole', () => {
  it.each<[string, () => unknown]>([
    ['a computer that runs nothing', () => parseRemoteAgentCaps({ ...caps, maxRuns: 0 })],
    ['a read that begins behind its end', () => parseRemoteAgentReadResult({ cursor: 1, from: 2 })],
    ['a read that is not done', () => parseRemoteAgentReadResult({ cursor: 1, done: false })],
    ['a run without a cursor', () => parseRemoteAgentPollResult({ runs: [{ runId: 'r' }] })],
    ['an empty name in a fork', () => parseRemoteAgentForkResult({ newSdkSessionId: 's', uuidMap: [['a', '']] })],
    [
      'one answer twice',
      () => parseRemoteAgentReshareResult({ entries: [{ key: 'a' }, { key: 'a', state: 'accepted' }] }),
    ],
    ['more chunks than bytes allow', () => payload({ uploadId: 'u', chunks: 1, bytes: 600_000 })],
    ['what is no JSON', () => payload({ json: 1n })],
    ['a closing frame that goes on', () => pushFrames([{ connId: 'c', kind: 'close', more: true }])],
    ['a path with a blank', () => reverseRequest({ ...http, path: '/a b' })],
    ['a header of two lines', () => reverseRequest({ ...http, headers: [['a', 'b\nc']] })],
    ['an unheard-of request', () => reverseRequest({ type: 'shell' })],
    ['a status out of range', () => parseRemoteAgentReply({ type: 'http', status: 600, headers: [] })],
    ['a failure without its error', item({ t: 'result', callId: 'c', ok: 'true' })],
    ['a torn line', () => parseRemoteAgentStreamItem('{')],
  ])('%s', (_name, parse) => {
    expect(parse).toThrow('REMOTE_AGENT_INVALID')
  })
})

it.each([
  [{ t: 'progress' }, null],
  [
    { t: 'start-failed', error: { code: 42 } },
    { t: 'start-failed', error: { code: 'INTERNAL', message: '' } },
  ],
  [
    { t: 'closed', idleReclaimed: 1 },
    { t: 'closed', reason: 'unknown' },
  ],
  [{ t: 'request', requestId: 'r', request: { type: 'callback', name: 'hook' } }, { request: { args: [] } }],
])('reads a line of a run: %o', (line, expected) => {
  const read = parseRemoteAgentStreamItem(JSON.stringify(line))
  // toMatchObject compares just the members named, so the callback line need only state its empty
  // args.
  if (expected) expect(read).toMatchObject(expected)
  else expect(read).toBeNull()
})
