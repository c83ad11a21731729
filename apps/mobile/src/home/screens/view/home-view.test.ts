/*
 * Checks that stored view settings join a home session without undoing what was changed before
 * they arrived.
 */
import { expect, test, vi } from 'vitest'
import { HomeViewSession } from '../../data/home-view-session'
import { saveHomeCollapsePreferences } from '../../data/preferences/home-account-preferences'
import { type HomeViewPreferences, saveHomeViewPreferences } from '../../data/preferences/home-view-preferences'
import { hydrateHomeView } from './home-view'

test('what the user changes before the stored choices are in stands, and shuts out none of the others', async () => {
  await saveHomeViewPreferences({ sortBy: 'created', projectOrder: 'custom', manualProjectOrder: ['x'] })
  await saveHomeCollapsePreferences('me', { pinnedCollapsed: true, sharedCollapsed: true })
  // Plays a user who was faster than the storage. `sortBy` is marked as touched without a value
  // being written, so the default `recency` has to win over the stored `created`.
  const session = new HomeViewSession()
  session.write('touchedPreferences', ['sortBy'])
  session.write('collapseTouchedFields', ['pinnedCollapsed'])
  session.write('pinnedCollapsed', false)
  hydrateHomeView(session, 'me')
  // The flag is written after all three reads have been dealt with, so waiting for it covers the
  // preferences and the folds alike.
  await vi.waitFor(() => expect(session.read('preferencesHydrated', false)).toBe(true))
  const preferences = session.read<Partial<HomeViewPreferences>>('preferences', {})
  expect(preferences).toMatchObject({ sortBy: 'recency', projectOrder: 'custom', manualProjectOrder: ['x'] })
  expect([session.read('pinnedCollapsed', null), session.read('sharedCollapsed', null)]).toEqual([false, true])
})
