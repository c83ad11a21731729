/*
 * Builds the menu for how the home's list looks and turns a chosen id back into changes.
 * `homeDisplayActionPatch` says what an id means, and the patch is then split by where each part
 * is kept: the project order goes to `onProjectOrder`, the showing of teammates to
 * `showTeammates`, and the rest to `change`. The hook also tells whether a content filter is on.
 */
import { useMemo } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import type { MobileHomePresentation, MobileHomeProject } from '../../data/list/home-presentation-types'
import {
  buildHomeDisplayPullDownActions,
  type HomeDisplayChoices,
  homeDisplayActionPatch,
} from '../../data/menus/home-display-actions'
import { activeContentFilterCount, HOME_DIALOGUE_FILTER_KEY } from '../../data/preferences/home-filters'
import type { HomeViewPreferences } from '../../data/preferences/home-view-preferences'
import type { HomeView } from './home-view'

interface DisplayInput {
  /** With the teammates under their present keys. */
  preferences: HomeViewPreferences
  teammates: HomeDisplayChoices['teammates']
  view: Pick<HomeView, 'change' | 'showsTeammates' | 'showTeammates'>
  home: MobileHomePresentation
  /**
   * The order in force. It replaces the one in `preferences` when the menu is built, and new
   * choices are compared with it.
   */
  projectOrder: 'activity' | 'custom'
  onProjectOrder(order: 'activity' | 'custom'): void
}

/** The menu of how the list looks and what it leaves out. */
export function useHomeDisplay(input: DisplayInput) {
  const { preferences, teammates, view, home, projectOrder, onProjectOrder } = input
  const { change, showsTeammates, showTeammates } = view
  const { t } = useTranslation()
  // Depends on single parts of `home`, so a new `home` object with the same lists doesn't rebuild
  // the menu.
  const actions = useMemo(() => {
    // By their own names, two computers called the same could not be told apart.
    const computerOf = ({ deviceId, deviceName }: MobileHomeProject) =>
      home.deviceFilters.find((filter) => filter.deviceId === deviceId)?.label ?? deviceName
    const projects = home.projects.map((project) => ({
      ...{ key: project.key, title: project.title, subtitle: computerOf(project) },
    }))
    const dialogue = { key: HOME_DIALOGUE_FILTER_KEY, title: t('devices.list.menu.dialogueFolder') }
    // Chats are offered as one more choice among the projects, under a reserved key, and only if
    // there are some.
    const choices = home.chats.length > 0 ? [...projects, dialogue] : projects
    return buildHomeDisplayPullDownActions(
      { ...preferences, projectOrder, showCollapsedTeammateAvatars: showsTeammates },
      { projects: choices, teammates },
      t,
    )
  }, [home.projects, home.deviceFilters, home.chats.length, teammates, preferences, projectOrder, showsTeammates, t])
  const { projectFilter, teammateFilter, vendorFilter, lastActivityFilter } = preferences
  // Only these four count, so sorting or choosing a computer doesn't mark the list as filtered.
  const filters = activeContentFilterCount({
    projects: projectFilter,
    teammates: teammateFilter,
    vendor: vendorFilter,
    lastActivity: lastActivityFilter,
  })
  return {
    actions,
    isFiltering: filters > 0,
    onAction(id: string) {
      // The showing of teammates is kept outside the preferences, so it is added here for the
      // patch to be worked out from its present value.
      const patch = homeDisplayActionPatch(id, { ...preferences, showCollapsedTeammateAvatars: showsTeammates })
      if (!patch) return
      const { projectOrder: order, showCollapsedTeammateAvatars: shows, ...rest } = patch
      // Written once more, the order by activity would take away the one that the computer keeps beside it.
      if (order && order !== projectOrder) onProjectOrder(order)
      // Compared with undefined because false is a real choice here: a plain truth test would make
      // hiding impossible.
      if (shows !== undefined) showTeammates(shows)
      // When only the order or the teammates were chosen, `rest` is empty, and calling `change`
      // would save a patch without content.
      if (Object.keys(rest).length > 0) change(rest)
    },
  }
}
