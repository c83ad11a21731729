import { type ComponentType, createContext, useContext } from 'react'

export interface TaskListPlace {
  /** The list stands beside or over a conversation, not alone. */
  sidebar: boolean
  /** It lies over the conversation: a drag to the left sends it away. */
  floating?: boolean
  currentSessionId: string
  /** Decides when a choice in the list takes effect. */
  runNavigation?: (navigate: () => void) => void
}

/** The list of tasks, which stands above the panes that have a place for it. The shell puts it in. */
export const TaskListContext = createContext<ComponentType>(() => null)

/** Where a task list finds itself: the same list is the home screen, a column and a drawer. */
export const TaskListPlaceContext = createContext<TaskListPlace>({ sidebar: false, currentSessionId: '' })
export const useTaskListPlace = (): TaskListPlace => useContext(TaskListPlaceContext)
