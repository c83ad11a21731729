/*
 * Runs the same steps against the database store and the memory store, so that both keep to one
 * behavior. The steps build on each other: the session saved first carries the messages that are
 * later replaced, paged and deleted.
 */
import { expect, test } from 'vitest'
import { openState } from '../../../sandbox/src/state.ts'
import { SqlStore } from '../node/sql-store.ts'
import { MemoryStore } from './memory-store.ts'
import { newSession } from './sessions.ts'

const now = () => Date.UTC(2026, 4, 1)

test.each([
  ['in a database', () => new SqlStore(openState(':memory:'), 'desk', now)],
  ['in memory', () => new MemoryStore(now)],
])('a computer keeps the same %s', (_, open) => {
  const store = open()
  const { id } = store.saveSession({ ...newSession(store.time()), title: 'Seeds' })
  // The patch is made before the throw, so the old title can only come back through a rollback.
  expect(() =>
    store.transaction(() => {
      store.patchSession(id, { title: 'Lost' })
      throw new Error('power cut')
    }),
  ).toThrow('power cut')
  expect(store.session(id)?.title).toBe('Seeds')

  const write = (content: string, clientId: string) => store.saveMessage(id, { role: 'user', content, clientId })
  const [first, second] = [write('sow', 'a'), write('water', 'b')]
  store.saveMessage('other', { role: 'assistant', content: 'elsewhere' })
  // The same client id must replace the text but keep id and rowid, so the row stays ahead of the
  // second one.
  expect(write('sow again', 'a')).toMatchObject({ id: first?.id, rowid: first?.rowid })
  expect(store.messages(id).map(({ content }) => content)).toEqual(['sow again', 'water'])
  expect(store.latestMessages(id, 5, second?.id).map(({ content }) => content)).toEqual(['sow again'])
  expect(store.latestMessages(id, 1).map(({ content }) => content)).toEqual(['water'])
  expect(store.latestMessages(id, 5, 'nobody')).toEqual([])
  expect(store.deleteMessagesFrom(id, second?.id ?? '').map(({ content }) => content)).toEqual(['water'])
  // One row is left in this session, and the assistant row comes from the other, since roles are
  // looked up across sessions.
  expect([store.countMessages(id), store.messagesOfRole('assistant').length]).toEqual([1, 1])

  const tags = ['red']
  store.setValue('tags', tags)
  // A change to the array after saving must not reach the stored value.
  tags.push('late')
  expect([store.value('tags', []), store.value('none', 7)]).toEqual([['red'], 7])
})
