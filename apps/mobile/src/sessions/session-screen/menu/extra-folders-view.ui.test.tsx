/*
 * Renders the extra folders view over a fake device link and checks that a symlinked folder can be
 * opened and added. Reads are answered from a small table of paths, and the change hook is
 * replaced by a spy, so the test sees which session patch would be made.
 */
import { act, fireEvent, render, screen as shown } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { DeviceLinkContext } from '@/device-link/provider/device-link-context'
import { createStore } from '@/lib/store'
import { SessionScreenContext } from '../session-screen-context'
import { ExtraFoldersView } from './extra-folders-view'

/**
 * Hoisted because vi.mock is moved above the imports, and its factory needs the spy to exist by
 * then.
 */
const change = vi.hoisted(() => vi.fn())
vi.mock('../settings/use-optimistic-session-change', () => ({ useOptimisticSessionChange: () => change }))

test('the agent may also work in a folder that is a link', async () => {
  // The link is listed in '/work' and has an empty listing of its own, so opening it succeeds.
  const entries = { '/work': [{ name: 'notes', path: '/work/notes', kind: 'symlink' }], '/work/notes': [] }
  const operations = {
    openLink: async () => undefined,
    invoke: async (_device: string, _channel: string, [{ path }]: [{ path: keyof typeof entries }]) => ({
      ...{ resolvedPath: path, parent: '/', entries: entries[path] },
    }),
  }
  const screen = {
    place: { sessionId: 's', deviceId: 'desk', deviceName: '' },
    session: { id: 's', workingDir: '/work' },
    busy: createStore(false),
  }
  render(
    <DeviceLinkContext value={{ state: createStore({}), operations } as never}>
      <SessionScreenContext value={screen as never}>
        <ExtraFoldersView />
      </SessionScreenContext>
    </DeviceLinkContext>,
  )
  fireEvent.click(await shown.findByText('notes'))
  // The heading changes when the new listing is in. Until then the open folder is still '/work',
  // the session's own, and the add button is disabled.
  await shown.findByText('/work/notes')
  await act(async () => void fireEvent.click(shown.getByTestId('session.folders.add')))
  expect(change).toHaveBeenCalledWith(expect.anything(), { extraDirs: ['/work/notes'] }, expect.anything())
})
