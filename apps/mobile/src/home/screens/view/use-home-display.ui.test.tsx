import { renderHook } from '@testing-library/react'
import { expect, test } from 'vitest'
import { normalizeHomeViewPreferences } from '../../data/preferences/home-view-preferences'
import { useHomeDisplay } from './use-home-display'

test('the order that holds already is not written again', () => {
  const chosen: string[] = []
  const { result } = renderHook(() =>
    useHomeDisplay({
      preferences: normalizeHomeViewPreferences(null),
      teammates: [],
      view: { change: () => {}, showsTeammates: true, showTeammates: () => {} },
      home: { projects: [], chats: [] } as never,
      projectOrder: 'activity',
      onProjectOrder: (order) => chosen.push(order),
    }),
  )
  for (const order of ['activity', 'custom']) result.current.onAction(`projectOrder.${order}`)
  expect(chosen).toEqual(['custom'])
})
