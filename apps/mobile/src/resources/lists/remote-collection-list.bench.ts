/*
 * Measures how many row objects a list replaces when one of 200 resources changes. A made-up link
 * answers each read with fresh objects, so any row that stays the same was kept by the list
 * itself.
 */
import { test } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import { reportFigure } from '../../../testing/figures'
import { RemoteCollectionList } from './remote-collection-list'

const ROWS = 200
const CHANGES = 50

test('one change among 200 resources', async () => {
  // Read at each answer; -1 matches no row, so the first read has old previews throughout.
  let changed = -1
  const resource = (_: unknown, at: number) => ({
    ref: { collectionId: 'teammates', kind: 'bot', id: `bot-${at}` },
    ...{ display: { title: `Bot ${at}`, preview: at === changed ? `New ${at}` : 'Old' }, links: [] },
  })
  const link = {
    ...{ status: 'online' as const, connectionEpoch: 1, getPresenceAvailability: () => true },
    openLink: async () => ({}) as never,
    invoke: async <Result>() => ({ items: Array.from({ length: ROWS }, resource) }) as Result,
  }
  const list = new RemoteCollectionList('teammates', '', () => link, new ManualClock())
  list.setTargets([{ deviceId: 'pc', deviceName: 'PC' }])
  const stop = list.activate()
  await settle(60)
  let drawn = 0
  for (let change = 0; change < CHANGES; change++) {
    const before = new Set(list.state.get().items)
    changed = change
    void list.request('changed')
    await settle(60)
    // Rows are compared by identity. The first change replaces one row and each of the other 49
    // replaces two, so the ideal is 1 + 98 = 99, which gives a figure of 1.
    drawn += list.state.get().items.filter((row) => !before.has(row)).length
  }
  stop()
  // The one that had changed before reads as it did at first again.
  const value = drawn / (2 * CHANGES - 1)
  reportFigure({ name: 'resources: rows that one change among 200 draws again', value, unit: 'rows', goal: '≤ 1' })
})
