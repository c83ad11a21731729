/*
 * Exercises the session lists through a whole test store: how the lists of several computers
 * merge, which values of the phone outlast a computer's answer, and which changes reach the home
 * list, the previews and the requests for histories or new lists. Several tests build on the
 * session 's' that the fixture's computer 'desk' already lists.
 */
import { expect, test } from 'vitest'
import { at, createTestStore, row, session } from '../store-fixtures'
import { createPendingWriteTracker } from './session-meta-writes'

type Store = ReturnType<typeof createTestStore>['store']
const ids = (store: Store) => store.getSessions().map(({ id }) => id)

test('two computers that list one session: the account’s own one wins, in whichever order they come', () => {
  const lists = [
    (store: Store) => store.setDeviceSessions('old', 'Studio', [session('a'), session('s', { title: 'old' })]),
    (store: Store) => store.setDeviceSessions('new', 'Studio', [session('s', { title: 'new' })]),
    (store: Store) => store.setDeviceIdentity([{ deviceId: 'new', name: 'Studio' }]),
  ]
  // The directory comes last in two of the orders and first in the other two; the outcome has to
  // be the same.
  for (const order of [
    [0, 1, 2],
    [1, 0, 2],
    [2, 0, 1],
    [2, 1, 0],
  ]) {
    const { store } = createTestStore()
    // The fixture's computer lists 's' as well and would compete with the two under test.
    store.removeDevice('desk')
    for (const at of order) lists[at]?.(store)
    const found = store.getSessions().map(({ id, title, canonicalDeviceId }) => [id, title, canonicalDeviceId])
    // Only 'old' lists 'a', yet its canonical id is 'new': both computers are called Studio and
    // the directory knows just 'new'.
    expect(found.sort()).toEqual([
      ['a', 'a', 'new'],
      ['s', 'new', 'new'],
    ])
    expect(store.getSessionDeviceId('s')).toBe('new')
  }
})

test('a task that comes without the name of its computer does not take that name away', () => {
  const { store } = createTestStore()
  const nameOf = (id: string) => store.getSession(id)?.deviceLinkDeviceName
  store.setDeviceIdentity([{ deviceId: 'attic', name: 'Attic' }])
  // There is no list for 'attic' yet, so the name can only come from the directory. For 'desk'
  // below it comes from the list already held.
  store.upsertDeviceSession('attic', '', session('a'))
  store.setDeviceSessions('desk', 'Desk', [session('b')])
  store.upsertDeviceSession('desk', '', session('b'))
  expect([nameOf('a'), nameOf('b')]).toEqual(['Attic', 'Desk'])
})

test('a list keeps what the phone knows better: what it made, what it is writing and what lists leave out', () => {
  const pendingWrites = createPendingWriteTracker()
  const { store } = createTestStore({ pendingWrites })
  store.setDeviceSessions('desk', 'Desk', [
    session('renamed', { title: 'Mine', companion: 'c' }),
    session('archived'),
    session('side', { source: 'side-chat' }),
    session('gone'),
  ])
  store.upsertDeviceSession('desk', 'Desk', session('made', { pendingLocalCreation: true }))
  pendingWrites.track('renamed', ['title'])
  // The phone has never held this session, so the pending status write alone must keep it out.
  pendingWrites.track('removed', ['status'])
  store.setDeviceSessions('desk', 'Desk', [session('renamed', { title: 'Theirs' }), session('removed')])
  // 'archived' and 'gone' are no longer listed and drop out. 'side' is carried over as a side chat
  // and 'made' as the phone's own creation, both ahead of the listed rows.
  expect(ids(store)).toEqual(['side', 'made', 'renamed'])
  expect(store.getSession('renamed')).toMatchObject({ title: 'Mine', companion: 'c' })
  // The merge reported the title that it masked to the tracker, and this reads the report back.
  expect(pendingWrites.consumeMaskedPush('renamed', ['title'])).toBe(true)
  // The side chat is kept but not shown.
  expect(store.getVisibleSessions().map(({ id }) => id)).toEqual(['made', 'renamed'])
})

test('an archived session goes, its histories and lists are told, and a cached list does not bring it back', () => {
  const { store, push } = createTestStore()
  const heard: unknown[] = []
  store.onSessionRemoved((...args) => heard.push(['removed', ...args]))
  store.registerReseedHandler('desk', () => heard.push('reseed'))
  push('local-db:sessions:patched', { patch: { status: 'archived' } })
  // The row is gone by now, so there is nothing to patch and a new list is asked for instead.
  push('local-db:sessions:patched', { patch: { status: 'active' } })
  expect(heard).toEqual([['removed', 'desk', 's'], 'reseed'])
  // Two guards refuse the cache: 'desk' has sent a list of its own, and the archive patch moved
  // its epoch.
  store.hydrateDeviceSessionsIfEmpty('desk', 'Desk', [session('s')])
  expect(ids(store)).toEqual([])
})

test('figures that run do not disturb the home list, news does', () => {
  const { store } = createTestStore()
  let home = 0
  let previews = 0
  store.subscribeHomeStatus(() => home++)
  store.subscribeSessionMessagePreview('s', () => previews++)
  const before = store.getHomeSessions()
  store.applySessionPatch('desk', 's', { totalCostUsd: 2 })
  // The store has taken the cost, but home rows leave such totals out, so even the array is the
  // same one.
  expect([home, previews, store.getHomeSessions() === before]).toEqual([0, 0, true])
  expect(store.getSession('s')).toMatchObject({ totalCostUsd: 2 })
  store.applySessionPatch('desk', 's', { preview: 'News' })
  // Repeating a patch leaves the row equal, which ends it early; each counter moves only once.
  store.applySessionPatch('desk', 's', { preview: 'News' })
  expect([home, previews]).toEqual([1, 1])
})

test('the end of a turn asks for the session’s history, a first list for the computer’s', () => {
  const { store } = createTestStore()
  const asked: unknown[] = []
  store.onSessionHistoryPrefetchRequested((...args) => asked.push(args))
  store.applySessionPatch('desk', 's', { lastTurnEndedAt: 5 })
  // Earlier than the 5 that the row now holds, so no history is asked for.
  store.applySessionPatch('desk', 's', { lastTurnEndedAt: 4 })
  // 'desk' was listed by the fixture, so this list asks for nothing. The one that follows the
  // offline mark does.
  store.setDeviceSessions('desk', 'Desk', [session('s')])
  store.markDevicesOffline(['desk'])
  store.setDeviceSessions('desk', 'Desk', [session('s')])
  expect(asked).toEqual([['desk', 's'], ['desk']])
})

test('a session shows the title it was made with until its computer names it', () => {
  const { store } = createTestStore()
  const title = (theirs: string) => {
    store.upsertDeviceSession('desk', 'Desk', session('n', { title: theirs }))
    return store.getSession('n')?.title
  }
  store.setPendingTitlePreview('n', 'Fix it')
  // By the last call 'Repair' has retired the preview, so even the placeholder title shows as it
  // was sent.
  expect(['New Tamber', '', 'Repair', 'New Tamber'].map(title)).toEqual(['Fix it', 'Fix it', 'Repair', 'New Tamber'])
})

test('the line under the title is the host’s, but for text that the phone has just heard', async () => {
  const { store, clock, say } = createTestStore()
  store.applySessionPatch('desk', 's', { preview: 'From  the list' })
  store.setMessages('s', [row(1, { content: 'From the window' })])
  const preview = () => store.getSessionListMessagePreview('s')
  // The host's line wins over the loaded message, with its double space folded into one.
  expect(preview()).toBe('From the list')
  say('Just now', 'a')
  await clock.advance(100)
  expect(preview()).toBe('Just now')
  // A newer record of the host takes the line back from the text that was heard.
  store.applySessionPatch('desk', 's', { preview: 'Newer', updatedAt: at(9) })
  expect(preview()).toBe('Newer')
})

test('a session whose removal is being confirmed is out of sight, not forgotten', () => {
  const { store } = createTestStore()
  const end = store.beginSessionListRemovalPreview('s')
  // Only the shown lists leave the session out; the full list still has it.
  expect([store.getVisibleSessions().length, store.getHomeSessions().length, ids(store)]).toEqual([0, 0, ['s']])
  end()
  expect(store.getHomeSessions()).toHaveLength(1)
})

test('a branch preference is taken only when it is newer and whole', () => {
  const { store, push } = createTestStore()
  const tell = (baseRepo: string, sourceBranch: string, revision: unknown) =>
    push('tamber:new-tamber-worktree-branch:changed', { baseRepo, sourceBranch, revision })
  tell(' repo ', ' main ', 1)
  // Refused in turn: a revision that is not higher, a blank branch, and a revision that is no
  // whole number.
  tell('repo', 'other', 1)
  tell('repo', ' ', 2)
  tell('repo', 'other', 1.5)
  expect(store.getNewTamberWorktreeBranchPreference('desk', 'repo')).toEqual({
    baseRepo: 'repo',
    sourceBranch: 'main',
    revision: 1,
  })
})

test('what makes no sense in a task is left out of it, and costs no other task', () => {
  const { store } = createTestStore()
  const odd = session('s', { projectDir: { length: 5 }, workingDir: '/garden' })
  store.setDeviceSessions('desk', 'Desk', [null as never, odd, session('t')])
  // The null record drops out whole, while the bad directory costs its task just that one field.
  expect(store.getVisibleSessions()).toMatchObject([{ id: 's', projectDir: null, workingDir: '/garden' }, { id: 't' }])
})
