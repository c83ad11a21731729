/*
 * Holds how the home is shown in a session and keeps that session in step with storage. A change
 * marks its fields as touched, updates the session and saves. Hydration starts once for a session
 * and writes only stored fields that are untouched, so a slow read can't undo a fresh choice.
 * Preferences, folds and the showing of teammates are stored apart and read side by side;
 * `preferencesHydrated` turns true once each read has ended or run out of its time.
 */
import { useCallback, useEffect, useMemo, useState } from 'react'
import { useAuth } from '@/auth/auth-context'
import { startBoundedStartupRead } from '@/device-link/remote-sync/startup-read'
import { getHomeViewSession, type HomeViewSession, useRetainedHomeState } from '../../data/home-view-session'
import {
  type HomeCollapsePreferences,
  readHomeCollapsePreferences,
  readHomeNavigationPreferences,
  saveHomeCollapsePreferences,
  saveHomeNavigationPreferences,
} from '../../data/preferences/home-account-preferences'
import {
  type HomeViewPreferences,
  type HomeViewPreferencesPatch,
  normalizeHomeViewPreferences,
  readHomeViewPreferences,
  saveHomeViewPreferences,
} from '../../data/preferences/home-view-preferences'

const DEFAULTS = normalizeHomeViewPreferences(null)
/**
 * Its keys also serve as the list of stored fields that hydration may write into the session.
 */
const UNFOLDED: Required<HomeCollapsePreferences> = {
  pinnedCollapsed: false,
  sharedCollapsed: false,
  collapsedProjectKeys: [],
  expandedAutomationGroups: [],
}
type CollapseField = keyof HomeCollapsePreferences
/**
 * Leaves out the owners, since callers give bare filter values and `withOwner` adds the account
 * when saving.
 */
export type HomeViewChange = Partial<Omit<HomeViewPreferences, 'projectFilterOwner' | 'teammateFilterOwner'>>

/** How the user wants to see the home; the same for each place that shows it. */
export function useHomeView() {
  const userId = useAuth().user?.id ?? ''
  // Kept in state, so a mounted component stays with one session however often it renders.
  const [session] = useState(getHomeViewSession)
  const [preferences, setPreferences] = useRetainedHomeState(session, 'preferences', DEFAULTS)
  const [hydrated] = useRetainedHomeState(session, 'preferencesHydrated', false)
  useEffect(() => hydrateHomeView(session, userId), [session, userId])

  const change = useCallback(
    (patch: HomeViewChange) => {
      // Without this mark, hydration would put the stored value back over the user's. After a
      // change of `sortBy` alone, all other stored fields still come in.
      touch(session, 'touchedPreferences', Object.keys(patch))
      setPreferences((current) => ({ ...current, ...patch }))
      // Saves just the patch. Before hydration the full preferences are partly defaults, and
      // saving those would wipe out stored choices.
      void saveHomeViewPreferences(withOwner(patch, userId))
    },
    [session, setPreferences, userId],
  )
  // This setting is stored with the navigation preferences under another name, yet shares the
  // touched list of the view preferences, so hydration has to look for `showsTeammates` there.
  const [showsTeammates, showTeammates] = useRetainedHomeState<boolean>(session, 'showsTeammates', true, (shows) => {
    touch(session, 'touchedPreferences', ['showsTeammates'])
    void saveHomeNavigationPreferences(userId, { showCollapsedTeammateAvatars: shows })
  })
  const folds = useHomeFolds(session, userId)
  return { session, preferences, hydrated, change, folds, showsTeammates, showTeammates }
}
export type HomeView = ReturnType<typeof useHomeView>

/** What is folded, and what was opened to its full length; the latter only until the app ends. */
function useHomeFolds(session: HomeViewSession, userId: string) {
  // Pairs a fold's key with the function that marks and saves it. The session uses the same key as
  // the storage, which lets hydration copy stored folds across without a mapping.
  const saving = <Field extends CollapseField>(field: Field) => ({
    field,
    save: (value: Required<HomeCollapsePreferences>[Field]) => {
      touch(session, 'collapseTouchedFields', [field])
      void saveHomeCollapsePreferences(userId, { [field]: value })
    },
  })
  const pinned = saving('pinnedCollapsed')
  const shared = saving('sharedCollapsed')
  const projects = saving('collapsedProjectKeys')
  const groups = saving('expandedAutomationGroups')
  const [pinnedCollapsed, setPinned] = useRetainedHomeState<boolean>(session, pinned.field, false, pinned.save)
  const [sharedCollapsed, setShared] = useRetainedHomeState<boolean>(session, shared.field, false, shared.save)
  const [collapsedProjectKeys, setProjects] = useRetainedHomeState<string[]>(session, projects.field, [], projects.save)
  const [expandedAutomationGroups, setGroups] = useRetainedHomeState<string[]>(session, groups.field, [], groups.save)
  const [openedLists, setOpened] = useRetainedHomeState<string[]>(session, 'openedLists', [])
  return useMemo(
    () => ({
      ...{ pinnedCollapsed, sharedCollapsed, collapsedProjectKeys, expandedAutomationGroups, openedLists },
      // The toggles work from the value current at the time of the call, so two in quick
      // succession cancel out instead of both starting from the same old value.
      togglePinned: () => setPinned((collapsed) => !collapsed),
      toggleShared: () => setShared((collapsed) => !collapsed),
      toggleProject: (key: string) => setProjects((keys) => toggled(keys, key)),
      toggleAutomationGroup: (key: string) => setGroups((keys) => toggled(keys, key)),
      // Opening goes one way. A key that is already there gives back the same array, so nothing
      // changes.
      openList: (key: string) => setOpened((keys) => (keys.includes(key) ? keys : [...keys, key])),
    }),
    [
      pinnedCollapsed,
      sharedCollapsed,
      collapsedProjectKeys,
      expandedAutomationGroups,
      openedLists,
      setPinned,
      setShared,
      setProjects,
      setGroups,
      setOpened,
    ],
  )
}
export type HomeFolds = ReturnType<typeof useHomeFolds>

/**
 * Gives a new array either way and doesn't keep the order: `['a', 'b']` toggled with `a` is
 * `['b']`, and toggled again is `['b', 'a']`.
 */
const toggled = (keys: string[], key: string): string[] =>
  keys.includes(key) ? keys.filter((other) => other !== key) : [...keys, key]

type TouchedKey = 'touchedPreferences' | 'collapseTouchedFields'
const touchedFields = (session: HomeViewSession, key: TouchedKey): readonly string[] => session.read(key, [])
/**
 * Adds to the earlier marks and drops repeats, so the list can't outgrow the number of fields:
 * `['sortBy']` touched with `sortBy` and `projectOrder` becomes `['sortBy', 'projectOrder']`.
 */
const touch = (session: HomeViewSession, key: TouchedKey, fields: readonly string[]): void =>
  session.write(key, [...new Set([...touchedFields(session, key), ...fields])])

/** Brings in what was stored. What the user has changed meanwhile stands. */
export function hydrateHomeView(session: HomeViewSession, userId: string): void {
  // Returning without a mark when there is no user leaves hydration open for when one is known.
  if (!userId || session.has('hydration')) return
  // Written before the reads start, so that a second place mounting with this session doesn't read
  // everything again.
  session.write('hydration', userId)
  // The marks are looked up when a stored value arrives, not when its read begins, so changes made
  // during the wait are spared too.
  const untouched = <Value extends object>(value: Value, key: TouchedKey) => {
    const touched = touchedFields(session, key)
    return Object.entries(value).filter(([field]) => !touched.includes(field))
  }
  const folds = bringIn(readHomeCollapsePreferences(userId), (stored) => {
    for (const [field, value] of untouched(stored, 'collapseTouchedFields')) {
      // Folds are written as top-level entries of the session, so an unknown stored key must not
      // get through: it could land on another entry, such as `hydration`.
      if (field in UNFOLDED) session.write(field, value)
    }
  })
  const preferences = bringIn(readHomeViewPreferences(userId), (stored) => {
    // Read at the moment of merging, so it includes changes made during the wait. With `sortBy`
    // touched and at `recency`, a stored `created` with order `custom` merges to `recency` and
    // `custom`.
    const current = session.read('preferences', DEFAULTS)
    session.write('preferences', { ...current, ...Object.fromEntries(untouched(stored, 'touchedPreferences')) })
  })
  const teammates = bringIn(readHomeNavigationPreferences(userId), ({ showCollapsedTeammateAvatars: shows }) => {
    const isTouched = touchedFields(session, 'touchedPreferences').includes('showsTeammates')
    // Only a stored false hides the teammates; a value that was never saved counts as shown.
    if (!isTouched) session.write('showsTeammates', shows !== false)
  })
  // A late read doesn't hold this up, so the home can count as hydrated on defaults and receive
  // stored values afterwards.
  void Promise.all([folds, preferences, teammates]).then(() => session.write('preferencesHydrated', true))
}

/** Settles when the value is in or late; a late one still comes in. */
async function bringIn<Value>(read: Promise<Value>, apply: (value: Value) => void): Promise<void> {
  // Null stands for having no value, so the checks below keep it from `apply`, and the session
  // keeps what it has.
  const { initial, completion } = startBoundedStartupRead<Value | null>(read, null)
  const { timedOut, value } = await initial
  if (value !== null) apply(value)
  // The late value passes through the same `apply`, which again skips fields touched by then. A
  // late failure is dropped.
  if (timedOut) {
    void completion.then((late) => {
      if (late.ok && late.value !== null) apply(late.value)
    })
  }
}

/** Projects and teammates belong to one account. */
function withOwner({ projectFilter, teammateFilter, ...plain }: HomeViewChange, owner: string) {
  // An undefined filter means the patch doesn't speak of it, so it is left out. Any other value,
  // null included, is wrapped with the owner, so clearing a filter is saved as well.
  const patch: HomeViewPreferencesPatch = plain
  if (projectFilter !== undefined) patch.projectFilter = { value: projectFilter, owner }
  if (teammateFilter !== undefined) patch.teammateFilter = { value: teammateFilter, owner }
  return patch
}
