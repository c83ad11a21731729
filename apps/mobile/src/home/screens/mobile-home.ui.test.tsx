/*
 * Checks how much of the home is drawn again when one thing changes. The row component is wrapped
 * so that it notes each task it draws, and a Profiler around MobileHome counts the commits.
 * openHome renders the screen over a hand-made device link and returns the means to change it;
 * drawnBy then applies one change and reports what it caused. The steps of the test build on one
 * another, since they share one rendered screen.
 */
import { act, render, screen } from '@testing-library/react'
import { Profiler } from 'react'
import { SafeAreaProvider } from 'react-native-safe-area-context'
import { expect, test, vi } from 'vitest'
import { type AuthContext, AuthReactContext } from '@/auth/auth-context'
import { type DeviceLink, DeviceLinkContext } from '@/device-link/provider/device-link-context'
import type { DeviceLinkState } from '@/device-link/provider/device-link-types'
import { createStore } from '@/lib/store'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { ThemeProvider } from '@/theme/theme-provider'
import { tasksRemembered } from '../data/sync/home-sync'
import { MobileHome } from './mobile-home'
import type * as SessionRow from './rows/home-session-row'

const TIME = '2026-03-01T12:00:00.000Z'

const drawnTasks: string[] = []
// Vitest lifts this call above the imports, so the factory may run before drawnTasks exists. That
// works because the array is touched only when a row is drawn. The real row is still rendered
// inside.
vi.mock('./rows/home-session-row', async (read) => {
  const { HomeSessionRow: Row } = await read<typeof SessionRow>()
  const HomeSessionRow: typeof Row = (props) => {
    drawnTasks.push(props.entry.item.session.id)
    return <Row {...props} />
  }
  return { HomeSessionRow }
})

function openHome() {
  const news = createStore({
    ...{ status: 'online', connectionIssue: null, connectionEpoch: 1, presenceVersion: 0, lastPresenceSnapshot: null },
    ...{ recoveringDeviceIds: new Set(), rosterVersion: 0, providerShareCatalogVersions: new Map() },
  } as DeviceLinkState)
  // A plain set that tells nobody of its changes: the screen asks again only when the news store
  // moves.
  const away = new Set<string>()
  const operations = {
    getPresenceAvailability: (deviceId: string) => !away.has(deviceId),
    getConnectionState: () => ({ status: 'online', connectionEpoch: 1 }),
    onRemoteResourceChanged: () => () => undefined,
  } as unknown as DeviceLink['operations']
  const auth = { accountGeneration: 1, user: { id: 'ada' }, initialized: true } as AuthContext
  const onRender = vi.fn()
  // With initial metrics the provider draws its children at once; without them it would wait for a
  // native measurement.
  const window = { frame: { x: 0, y: 0, width: 400, height: 900 }, insets: { top: 0, bottom: 0, left: 0, right: 0 } }
  render(
    <AuthReactContext.Provider value={auth}>
      <DeviceLinkContext.Provider value={{ state: news, operations }}>
        <SafeAreaProvider initialMetrics={window}>
          <ThemeProvider>
            <Profiler id="home" onRender={onRender}>
              <MobileHome />
            </Profiler>
          </ThemeProvider>
        </SafeAreaProvider>
      </DeviceLinkContext.Provider>
    </AuthReactContext.Provider>,
  )
  /** What one piece of news draws: how often anything, and which tasks. */
  const drawnBy = (change: () => void) => {
    // Both records are emptied first, so that the drawing from before the change isn't counted.
    onRender.mockClear()
    drawnTasks.length = 0
    act(change)
    // A copy, because the next call empties the shared array in place and would empty this result
    // too.
    return { times: onRender.mock.calls.length, tasks: [...drawnTasks] }
  }
  return { news, away, drawnBy }
}

test('a piece of news draws only what shows it', async () => {
  const task = (id: string) => ({
    ...{ id, title: id, status: 'active' as const, workingDir: '/w/app', createdAt: TIME, updatedAt: TIME },
  })
  remoteSessionStore.setDeviceSessions('desk', 'Desk', ['a', 'b', 'c'].map(task))
  // Has to be true before the screen can show, as RememberedHome draws nothing until then.
  tasksRemembered.set(true)
  const { news, away, drawnBy } = openHome()
  await screen.findByText('a', {}, { timeout: 10_000 })
  // Lets drawing that is still under way come to rest, or it would be counted with the first
  // change.
  await act(() => new Promise((resolve) => setTimeout(resolve, 50)))

  const tellPresence = () => news.set((now) => ({ ...now, presenceVersion: now.presenceVersion + 1 }))
  // The version goes from 0 to 1 but no device has left, so the answers are the same and nothing
  // at all may be drawn.
  expect(drawnBy(tellPresence)).toEqual({ times: 0, tasks: [] })
  away.add('desk')
  // Now 'desk' is away and the version goes to 2. Something must show it, yet none of the three
  // task rows may be drawn again.
  const left = drawnBy(tellPresence)
  expect(left.times).toBeGreaterThan(0)
  expect(left.tasks).toEqual([])
  const patch = { sessionId: 'b', patch: { title: 'New' } }
  // The new title concerns 'b' alone, so 'a' and 'c' must keep their rows; a second drawing of 'b'
  // would fail as well.
  expect(drawnBy(() => remoteSessionStore.applyRemotePush('desk', 'local-db:sessions:patched', patch)).tasks).toEqual([
    'b',
  ])
})
