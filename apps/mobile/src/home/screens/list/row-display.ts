/*
 * Carries the user's choice of task fields and view mode through a context, so that the list in
 * between need not pass them on; without a provider, the defaults apply.
 */
import { createContext, useContext } from 'react'
import { DEFAULT_HOME_TASK_INFO_FIELDS, type HomeTaskInfoField } from '../../data/preferences/home-filters'

export interface HomeRowDisplay {
  taskInfoFields: readonly HomeTaskInfoField[]
  viewMode: 'list' | 'text'
}
/** What each task's row tells, as the user chose it. */
export const HomeRowDisplayContext = createContext<HomeRowDisplay>({
  taskInfoFields: DEFAULT_HOME_TASK_INFO_FIELDS,
  viewMode: 'list',
})
export const useHomeRowDisplay = (): HomeRowDisplay => useContext(HomeRowDisplayContext)
