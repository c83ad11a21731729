/*
 * Checks how other desktop routes are cut out of a navigation state, how the front route is found,
 * and how the log sums a state up. The fixtures are plain objects shaped like navigation states.
 */
import { expect, test } from 'vitest'
import { activeDesktopRoute, type HistoryRoute, REMOTE_DESKTOP_ROUTE, removeDesktopHistory } from './desktop-history'
import { desktopNavigationSummary } from './navigation-log'

const desktop = (key: string): HistoryRoute => ({ name: REMOTE_DESKTOP_ROUTE, key })
const home = { name: 'index', key: 'home' }

test('only one screen of a computer stays in the history', () => {
  const alone = { index: 1, routes: [home, desktop('new')] }
  // `toBe` and not `toEqual`: with nothing to remove, the very same object must come back.
  expect(removeDesktopHistory(alone, 'new')).toBe(alone)
  const inTask = { name: 'tabs', key: 'tabs', state: { routes: [desktop('old')] } }
  const stack = { index: 3, routes: [home, desktop('older'), inTask, desktop('new')] }
  // The 'tabs' route goes as well, since its only nested route was removed; the focus moves from 3
  // to 1 with the kept route.
  expect(removeDesktopHistory(stack, 'new')).toEqual(alone)
  // The focused route is removed too. One survivor, home, lay before it, so the index is max(0, 1
  // - 1) = 0.
  expect(removeDesktopHistory({ index: 2, routes: [home, desktop('a'), desktop('b')] }, '')).toMatchObject({ index: 0 })
  expect(removeDesktopHistory({ routes: [desktop('old')] }, 'new')).toBeNull()
  expect(activeDesktopRoute({ routes: [{ name: 'tabs', state: alone }] })).toBe(alone.routes[1])
})

test('the log tells how screens lie over each other, within bounds', () => {
  const routes = [home, desktop('x'), { name: 'plugins' }]
  expect(desktopNavigationSummary({ routes: [{ name: '__root', state: { index: 1, routes } }] })).toBe(
    '0:[root(1:[home,desktop,other])]',
  )
  const many = { routes: Array.from({ length: 70 }, () => ({ name: 'index', state: { routes: [home] } })) }
  // The outer list is cut to 30 routes, each writing "home" for itself and for its nested route:
  // 60 in all, which also uses up the budget exactly.
  expect(desktopNavigationSummary(many).match(/home/g)).toHaveLength(60)
})
