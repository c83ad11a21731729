/*
 * Turns the home roster into what the task list needs to filter by teammate: the options to show,
 * a function that gives a task's teammate key, and the preferences with their filter normalized.
 * The bots among the roster's actors and the default ids become two sets, and options, keys and
 * the normalized filter draw on the same pair, so they can be compared.
 */
import { useMemo } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { taskTeammateId, taskTeammateKey } from '@/labels/tasks/teammate-task'
import { sessionDeviceKey } from '../../data/list/home-device-filters'
import type { HomeViewPreferences } from '../../data/preferences/home-view-preferences'
import { useHomeRoster } from '../../data/roster/home-roster'
import type { RemoteSessionListItem } from '../../data/tasks/session-list-item'
import { normalizeTaskTeammateSelection, taskTeammateOptions } from '../../data/tasks/task-teammates'

/**
 * One shared array, so that the memos below keep their inputs between draws while the roster is
 * absent.
 */
const NOBODY: readonly never[] = []

/** By which teammates the list can be filtered, and to whom each task belongs. */
export function useTeammateFilter(preferences: HomeViewPreferences) {
  const { language } = useTranslation()
  const known = useHomeRoster()?.teammates
  const rows = known?.items ?? NOBODY
  const actors = known?.actors ?? NOBODY
  const zephynIds = known?.zephynIds ?? NOBODY
  const { teammateFilter } = preferences
  const keys = useMemo(() => {
    const companions = new Set(actors.flatMap(({ kind, externalId }) => (kind === 'bot' ? [externalId] : [])))
    const defaults = new Set(zephynIds)
    return {
      companions,
      defaults,
      of({ session }: RemoteSessionListItem) {
        const botId = taskTeammateId(session)
        // A session without a teammate id yields that empty id itself instead of a key; a missing
        // device counts as ''.
        return botId && taskTeammateKey(botId, sessionDeviceKey(session) ?? '', companions, defaults)
      },
    }
  }, [actors, zephynIds])
  const options = useMemo(
    () => taskTeammateOptions(rows, keys.companions, language, keys.defaults),
    [rows, keys, language],
  )
  const chosen = useMemo(
    () => ({
      ...preferences,
      teammateFilter: normalizeTaskTeammateSelection(teammateFilter, keys.companions, keys.defaults),
    }),
    [preferences, teammateFilter, keys],
  )
  // With 'all' there is nothing to normalize, and the caller gets back the very object it passed
  // in.
  return { options, teammateKey: keys.of, preferences: teammateFilter === 'all' ? preferences : chosen }
}
