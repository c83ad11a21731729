/*
 * Covers a snapshot's way into a computer: normalizing and seeding one with broken records,
 * refusing one of another form, and carrying on when none can be loaded.
 */
import { MemoryStore } from 'computer/data/memory-store'
import type { Desktop } from 'computer/desktop'
import { expect, onTestFinished, test, vi } from 'vitest'
import { addLogSink } from '@/lib/log'
import { loadVisualRealDataSnapshot, normalizeRealDataSnapshot, seedRealDataStore } from './real-data'

const row = { id: 'r1', clientId: 'c1', role: 'user', content: 'Hello', createdAt: '2026-10-29T05:00:00.000Z' }
/**
 * One whole session and message stand beside a null session, one without an id and a message that
 * is a mere string. Pending interactions are left out, which normalizing accepts.
 */
const snapshot = {
  schema: 'zephyn-mobile-visual-realdata-v1',
  device: { deviceId: 'mac', name: 'Mac' },
  sessions: [{ id: 's1', title: 'One', status: 'active', updatedAt: row.createdAt }, null, { title: 'Nobody' }],
  messagesBySession: { s1: [row, 'broken'] },
}

test('a snapshot fills a computer, and what is broken in it costs only itself', () => {
  const store = new MemoryStore(() => 0)
  const ask = vi.fn()
  // Has only the parts that seeding touches, hence the cast.
  const desktop = { store, files: { root: '/', disk: { makeFolder() {} } }, interactions: { ask } }
  seedRealDataStore(normalizeRealDataSnapshot(snapshot))(desktop as unknown as Desktop)
  expect(store.sessions().map(({ id }) => id)).toEqual(['s1'])
  expect(store.messages('s1')).toMatchObject([row])
  expect(ask).not.toHaveBeenCalled()
})

// Each case spoils one field of a valid snapshot: another schema, a device without a name,
// sessions that are no array, messages that are no record.
test.each([{ schema: 'v2' }, { device: { deviceId: 'mac' } }, { sessions: {} }, { messagesBySession: null }])(
  'another form is refused: %j',
  (change) => expect(() => normalizeRealDataSnapshot({ ...snapshot, ...change })).toThrow('invalid real data snapshot'),
)

test('without an answer the showcase goes on, and the log says why', async () => {
  const told: string[] = []
  onTestFinished(addLogSink(({ message, data }) => void told.push(`${message} ${data?.error}`)))
  onTestFinished(() => void vi.unstubAllGlobals())
  vi.stubGlobal('fetch', async () => new Response('', { status: 500 }))
  // The 500 is thrown as an error inside the loader and caught there, so the caller gets null and
  // the log gets the error as text.
  expect(await loadVisualRealDataSnapshot('https://data.example')).toBeNull()
  expect(told).toEqual(['[visualMock] failed to load real data snapshot Error: HTTP 500'])
})
