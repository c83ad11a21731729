/*
 * Turns a nested navigation state into one short line for the log, using fixed labels in place of
 * route names and leaving out keys. Limits on width, depth and total labels bound the line
 * whatever the state holds.
 */
import { log } from '@/lib/log'
import { type HistoryState, REMOTE_DESKTOP_ROUTE } from './desktop-history'

const LABELS: Record<string, string> = {
  __root: 'root',
  index: 'home',
  'devices/index': 'devices',
  'devices/[deviceId]': 'device',
  [REMOTE_DESKTOP_ROUTE]: 'desktop',
  'sessions/[sessionId]': 'task',
  'devices/manage/[deviceId]': 'manage-device',
  settings: 'settings',
}
const MAX_ROUTES = 30
const MAX_DEPTH = 5
const BUDGET = 60

/** Which screens lie over each other, without a name or an id of anybody's. */
export function desktopNavigationSummary(state: HistoryState | undefined): string {
  // Shared by all nested calls of `write`, so the budget covers the whole tree and not each level.
  let left = BUDGET
  const write = ({ routes, index = 0 }: HistoryState, depth: number): string => {
    const names = routes.slice(0, MAX_ROUTES).map(({ name, state: nested }) => {
      if (left === 0) return 'truncated'
      left -= 1
      // `Object.hasOwn` keeps a route named like an inherited property, such as "constructor",
      // from finding something that is no label.
      const label = Object.hasOwn(LABELS, name) ? LABELS[name] : 'other'
      if (!nested) return label
      return `${label}(${depth < MAX_DEPTH && left > 0 ? write(nested, depth + 1) : 'truncated'})`
    })
    return `${index}:[${names.join(',')}]`
  }
  return state ? write(state, 0) : 'absent'
}

export const logDesktopNavigation = (event: string, state: HistoryState | undefined): void =>
  log('info', 'lifecycle', `remote desktop navigation ${event}`, { stack: desktopNavigationSummary(state) })
