/*
 * Renders a real TeammateRow inside hand-made auth, link and theme providers and checks the label
 * of its button. The same row is drawn with a known and with an unknown connection, so the
 * differences come from the connection alone.
 */
import { render, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { type AuthContext, AuthReactContext } from '@/auth/auth-context'
import { DeviceLinkContext } from '@/device-link/provider/device-link-context'
import { createStore } from '@/lib/store'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { ThemeProvider } from '@/theme/theme-provider'
import { TeammateRow } from './teammate-row'

/**
 * Has both old words and a running generation, so the label shows which of the two was chosen.
 */
const display = { title: 'Fern', preview: 'Old words', generation: { phase: 'searching-files', startedAt: 1 } }
const row = {
  ...{ key: 'fern', host: { deviceId: 'desk', deviceName: 'Desk' } },
  item: { ref: { collectionId: 'teammates', kind: 'bot', id: 'fern' }, display, links: [] },
} as unknown as RemoteCollectionRow

/**
 * The value answers for presence and for the connection state alike; null means that nobody knows.
 * Unmounting before the return matters, because getByRole fails when it finds two buttons.
 */
function labelWhen(connection: boolean | null): string | null {
  const operations = {
    getConnectionState: () => ({ status: 'online', connectionEpoch: 1 }),
    getPresenceAvailability: () => connection,
    invoke: async () => ({}),
  }
  const { unmount } = render(
    <AuthReactContext.Provider value={{ user: { id: 'ada' } } as AuthContext}>
      <DeviceLinkContext.Provider value={{ state: createStore({}), operations } as never}>
        <ThemeProvider>
          <TeammateRow row={row} connectionState={() => connection} onPress={() => undefined} />
        </ThemeProvider>
      </DeviceLinkContext.Provider>
    </AuthReactContext.Provider>,
  )
  const label = screen.getByRole('button').getAttribute('aria-label')
  unmount()
  return label
}

test('a screen reader hears what a teammate does now, or that nobody knows', () => {
  expect(labelWhen(true)).toMatch(/^Fern, .*search/i)
  expect(labelWhen(true)).not.toContain('Old words')
  // With an unknown connection the generation is not taken as current work, so the note and the
  // old words return.
  expect(labelWhen(null)).toContain('Connection unknown. · Old words')
})
