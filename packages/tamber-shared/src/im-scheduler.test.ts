/*
 * Checks isImSchedulerFrame against whole frames. Each row changes one valid probe or
 * advertisement a little, so that a refusal comes from that change and not from the rest of the
 * frame.
 */
import { expect, test } from 'vitest'
import { isImSchedulerFrame } from './im-scheduler.ts'

const binding = { channel: 'discord', identity: '12345678901234567', bindingGeneration: 'b'.repeat(16) }
/**
 * Runtime frames take the identity and the binding generation but refuse a channel, so it is taken
 * off here.
 */
const { channel, ...bound } = binding
/**
 * One digit 32 times over is a valid generation: different digits make different gaps, the same
 * digit a duplicate.
 */
const gap = (digit: string) => ({ ...bound, generation: digit.repeat(32), state: 'dirty' })
const probe = { kind: 'probe', sentAt: 1, nonce: 'n'.repeat(16), channels: [binding] }
const advertisement = { kind: 'advertisement', sentAt: 1, channels: [], inReplyTo: probe.nonce }

test.each<[boolean, string, unknown]>([
  [true, 'a probe', probe],
  [true, 'an answer', { ...advertisement, runtime: { ...gap('1'), state: 'active', predecessor: '2'.repeat(32) } }],
  [true, 'eight gaps', { ...probe, runtimeGaps: [...'12345678'].map(gap) }],
  [false, 'nine gaps', { ...probe, runtimeGaps: [...'123456789'].map(gap) }],
  [false, 'the same gap twice', { ...probe, runtimeGaps: [gap('1'), gap('1')] }],
  [false, 'a gap that is clean', { ...probe, runtimeGaps: [{ ...gap('1'), state: 'clean' }] }],
  [false, 'two bindings', { ...probe, channels: [binding, binding] }],
  [false, 'a probe in reply', { ...probe, inReplyTo: probe.nonce }],
  [false, 'an identity that begins with 0', { ...probe, channels: [{ ...binding, identity: '02345678901234567' }] }],
  [false, 'its own predecessor', { ...probe, runtime: { ...gap('1'), state: 'active', predecessor: '1'.repeat(32) } }],
])('%s: %s', (isValid, _, frame) => {
  expect(isImSchedulerFrame(frame)).toBe(isValid)
})
