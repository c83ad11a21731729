/*
 * Replays changing folder lists through the hook and looks at the first folder it returns. The
 * first render has an empty list, which must not be remembered as the one first seen.
 */
import { renderHook } from '@testing-library/react'
import { expect, test } from 'vitest'
import { useSteadyWorkspaces } from './use-steady-workspaces'

const folder = (workingDir: string) => ({ workingDir, title: workingDir, sessionCount: 1, lastActivityAt: '' })

test('while a task is written, the folder it begins in does not follow the tasks that run', () => {
  const { result, rerender } = renderHook(({ id, recent }) => useSteadyWorkspaces(id, recent)[0]?.workingDir, {
    initialProps: { id: 'desk', recent: [] as ReturnType<typeof folder>[] },
  })
  const show = (id: string, ...names: string[]) => {
    rerender({ id, recent: names.map(folder) })
    return result.current
  }
  expect(show('desk', '/garden', '/shop')).toBe('/garden')
  expect(show('desk', '/shop', '/garden')).toBe('/garden')
  expect(show('attic', '/roof')).toBe('/roof')
  // Going to `attic` and back must not lose what was kept for `desk`.
  expect(show('desk', '/shop', '/garden')).toBe('/garden')
})
