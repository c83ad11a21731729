import { useMemo } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import type { MobileHomePresentation } from '../../data/list/home-presentation-types'
import { buildHomeDisplayPullDownActions, homeDisplayActionPatch } from '../../data/menus/home-display-actions'
import { activeContentFilterCount, HOME_DIALOGUE_FILTER_KEY } from '../../data/preferences/home-filters'
import type { HomeView } from './home-view'

interface DisplayInput {
  view: HomeView
  home: MobileHomePresentation
  projectOrder: 'activity' | 'custom'
  onProjectOrder(order: 'activity' | 'custom'): void
}

/** The menu of how the list looks and what it leaves out. */
export function useHomeDisplay({ view: { preferences, change }, home, projectOrder, onProjectOrder }: DisplayInput) {
  const { t } = useTranslation()
  const actions = useMemo(() => {
    const projects = home.projects.map(({ key, title, deviceName }) => ({ key, title, subtitle: deviceName }))
    const dialogue = { key: HOME_DIALOGUE_FILTER_KEY, title: t('devices.list.menu.dialogueFolder') }
    const choices = home.chats.length > 0 ? [...projects, dialogue] : projects
    return buildHomeDisplayPullDownActions({ ...preferences, projectOrder }, { projects: choices, teammates: [] }, t)
  }, [home.projects, home.chats.length, preferences, projectOrder, t])
  const { projectFilter, teammateFilter, vendorFilter, lastActivityFilter } = preferences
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
      const patch = homeDisplayActionPatch(id, preferences)
      if (!patch) return
      const { projectOrder: order, showCollapsedTeammateAvatars: _, ...rest } = patch
      if (order) onProjectOrder(order)
      if (Object.keys(rest).length > 0) change(rest)
    },
  }
}
