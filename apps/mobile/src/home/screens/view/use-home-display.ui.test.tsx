/*
 * Checks two rules of the display menu: an order already in force is not passed on, and projects
 * on computers of the same name get different subtitles.
 */
import { renderHook } from '@testing-library/react'
import { expect, test } from 'vitest'
import { buildMobileHomePresentation } from '../../data/list/home-presentation'
import { normalizeHomeViewPreferences } from '../../data/preferences/home-view-preferences'
import { useHomeDisplay } from './use-home-display'

/**
 * Shared by both tests: default preferences, handlers that do nothing, and the order by activity
 * in force, on which the first test relies.
 */
const rest = {
  preferences: normalizeHomeViewPreferences(null),
  teammates: [],
  view: { change: () => {}, showsTeammates: true, showTeammates: () => {} },
  projectOrder: 'activity',
} as const

test('the order that holds already is not written again', () => {
  const chosen: string[] = []
  const { result } = renderHook(() =>
    useHomeDisplay({
      ...rest,
      home: { projects: [], chats: [] } as never,
      // Only records the order and doesn't feed it back, so `activity` is still in force when the
      // second id is handled.
      onProjectOrder: (order) => chosen.push(order),
    }),
  )
  // The first id names the order in force and must be passed over; the second differs and must
  // arrive, which leaves just `custom`.
  for (const order of ['activity', 'custom']) result.current.onAction(`projectOrder.${order}`)
  expect(chosen).toEqual(['custom'])
})

test('projects of two computers with the same name can be told apart', () => {
  const devices = ['a', 'b'].map((deviceId) => ({ deviceId, name: 'Studio' }))
  // Both sessions work in the same directory, so the projects differ only by computer and would
  // look alike without a subtitle.
  const sessions = devices.map(({ deviceId, name }) => ({
    ...{
      id: deviceId,
      title: deviceId,
      status: 'active' as const,
      createdAt: '',
      updatedAt: '',
      workingDir: '/work/app',
    },
    ...{ deviceLinkDeviceId: deviceId, deviceLinkDeviceName: name },
  }))
  const home = buildMobileHomePresentation({ devices, sessions })
  const { result } = renderHook(() => useHomeDisplay({ ...rest, home, onProjectOrder: () => {} }))
  const filters = result.current.actions.find(({ id }) => id === 'filter')?.subactions
  // Skips the entry that stands before the projects. If a submenu is not found, the list is empty
  // and the expectation below fails.
  const [, ...projects] = filters?.find(({ id }) => id === 'filter.projects')?.subactions ?? []
  expect(projects.map(({ subtitle }) => subtitle)).toEqual(['Studio (1)', 'Studio (2)'])
})
