/*
 * Checks the body store through its public methods: what a prepared request announces, how a
 * reduced answer becomes whole again, and when bodies are forgotten. The helpers build messages
 * with a fixed version text and read the announced list straight from the request's second
 * argument. Each test starts with a store of its own, so none depends on another.
 */
import { expect, test } from 'vitest'
import { SessionMessageReuse } from './message-body-reuse'

const version = (digit: string) => digit.repeat(64)
const message = (id: string, content: unknown = `text of ${id}`, digit = 'a') => ({
  id,
  role: 'assistant',
  content,
  remoteBodyVersion: version(digit),
})
/**
 * The same message as a computer sends it when the phone already holds the body: id and version,
 * but no content.
 */
const { content: _, ...bodiless } = message('m1')
const listing = { channel: 'local-db:messages:list', args: ['s1'] }
const known = (reuse: SessionMessageReuse, peerId = 'pc') =>
  (reuse.prepare(peerId, listing).payload.args[1] as unknown as { messageBodies: { known: string[][] } }).messageBodies
    .known

test('a body that the phone holds travels once, also inside a view with work', () => {
  const reuse = new SessionMessageReuse()
  const first = reuse.prepare('pc', listing)
  expect(first.decode([message('m1', { text: 'hello' })])).toEqual([message('m1', { text: 'hello' })])
  expect(known(reuse)).toEqual([['m1', version('a')]])
  expect(known(reuse, 'laptop')).toEqual([])

  const view = (entry: object) => ({
    items: [{ type: 'work', children: [{ type: 'messages', messages: [entry] }] }],
  })
  // Bodies learned from the list channel also serve the view channel, since both share one store.
  const again = reuse.prepare('pc', { ...listing, channel: 'local-db:messages:view' })
  const reply = { format: 'message-bodies-v1', value: view(bodiless) }
  expect(again.decode(reply)).toEqual(view(message('m1', { text: 'hello' })))
})

test('a missing or outdated body fails the whole read', () => {
  const reuse = new SessionMessageReuse()
  const reply = { format: 'message-bodies-v1', value: [bodiless] }
  expect(() => reuse.prepare('pc', listing).decode(reply)).toThrow('Missing remote message body')
  // Now the id is held, but under version b while the answer names a, so it must still fail.
  reuse.remember('pc', 's1', message('m1', 'old', 'b'))
  expect(() => reuse.prepare('pc', listing).decode(reply)).toThrow('Missing remote message body')
})

test('pushes add bodies, and a cleared or deleted session takes them away', () => {
  const reuse = new SessionMessageReuse()
  const created = () => reuse.receive('pc', 'local-db:messages:created', { sessionId: 's1', message: message('m1') })
  created()
  reuse.receive('pc', 'local-db:sessions:patched', { sessionId: 's1', patch: { title: 'x' } })
  expect(known(reuse)).toHaveLength(1)
  // A clearedAt of null empties the session too: the presence of the key counts, not its value.
  reuse.receive('pc', 'local-db:sessions:patched', { sessionId: 's1', patch: { clearedAt: null } })
  expect(known(reuse)).toHaveLength(0)
  created()
  reuse.receive('pc', 'local-db:messages:deleted', { sessionId: 's1' })
  expect(known(reuse)).toHaveLength(0)
})

test('an answer that comes after the client stopped is whole but leaves nothing behind', () => {
  const reuse = new SessionMessageReuse()
  reuse.remember('pc', 's1', message('m1'))
  const late = reuse.prepare('pc', listing)
  reuse.clear()
  // The body comes from the snapshot taken by prepare, which clear does not touch.
  expect(late.decode({ format: 'message-bodies-v1', value: [bodiless] })).toEqual([message('m1')])
  expect(known(reuse)).toEqual([])
})

test('holds 256 bodies and 8 MiB at most, the newest', () => {
  const reuse = new SessionMessageReuse()
  for (let at = 0; at < 257; at++) reuse.remember('pc', 's1', message(`m${at}`))
  // 257 entries push out m0, so m1 is the oldest one left.
  expect([known(reuse).length, known(reuse)[0]?.[0]]).toEqual([256, 'm1'])
  for (let at = 0; at < 30; at++) reuse.remember('pc', 's1', message(`big${at}`, 'x'.repeat(200_000)))
  // As JSON with its quotes each body has 200,002 characters, counted as 400,004 bytes. Twenty
  // take 8,000,080 bytes; a twenty-first would pass 8,388,608.
  expect(known(reuse)).toHaveLength(20)
})
