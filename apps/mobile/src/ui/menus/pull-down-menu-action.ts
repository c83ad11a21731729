import type { ReactNode } from 'react'

/** One choice of a menu. */
export interface PullDownMenuAction {
  id: string
  title: string
  subtitle?: string
  icon?: ReactNode
  destructive?: boolean
  disabled?: boolean
  state?: 'on' | 'off' | 'mixed'
  /** A list makes this a submenu. */
  subactions?: PullDownMenuAction[]
  /** The submenu is shown in place, under its title. */
  displayInline?: boolean
  /** Marks a filter that is in force. */
  filterReminder?: unknown
  keepPresented?: boolean
}

export function hasActionablePullDownChoice(actions: readonly PullDownMenuAction[]): boolean {
  return actions.some(
    (action) => !action.disabled && (!action.subactions?.length || hasActionablePullDownChoice(action.subactions)),
  )
}

/** The list behind the submenus opened so far; sections shown in place belong to the list around them. */
export function openMenuLevel(actions: PullDownMenuAction[], path: readonly string[]): PullDownMenuAction[] {
  let level = actions
  for (const id of path) {
    const shown = level.flatMap((action) => (action.displayInline ? [action, ...(action.subactions ?? [])] : [action]))
    level = shown.find((action) => action.id === id)?.subactions ?? []
  }
  return level
}
