/*
 * Checks how a device's buttons are sorted into groups and where the floating button docks.
 */
import { expect, test } from 'vitest'
import { arrangeLiveScreenButtons, dockingPoint } from './live-screen-buttons'

const named = (...ids: string[]) => ids.map((id) => ({ id, label: id }))
const keys = (actions: { key: string }[]) => actions.map(({ key }) => key)

test('buttons that only make sense together come only together', () => {
  const pressed: string[] = []
  // The volume buttons and postures are given in the wrong order on purpose, and rotate-left comes
  // without its partner, so it must appear neither under rotate nor in the menu.
  const all = named('home', 'volume-up', 'volume-down', 'posture-flat', 'posture-closed', 'rotate-left', 'own-one')
  const { menu, volume, postures, rotate } = arrangeLiveScreenButtons(all, (id) => pressed.push(id))
  expect([menu, volume, postures, rotate].map(keys)).toEqual([
    ['home', 'own-one'],
    ['volume-down', 'volume-up'],
    ['posture-closed', 'posture-flat'],
    [],
  ])
  menu[0]?.onPress()
  expect(pressed).toEqual(['home'])
})

test.each([
  [1.5, 100],
  [-1, 20],
])('the floating button stays at the edge (%d)', (y, at) => {
  // 1.5 is clamped to 1 and gives the bottom, 100; -1 gives the top, 20. A bottom above the top
  // leaves no room, and the top wins.
  const bounds = { left: 8, top: 20, right: 300, bottom: 100 }
  expect(dockingPoint(bounds, 'right', y)).toEqual({ x: 324, y: at })
  expect(dockingPoint({ ...bounds, bottom: 0 }, 'left', y)).toEqual({ x: -16, y: 20 })
})
