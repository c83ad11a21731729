/*
 * Renders a whole message with a fake native menu and checks the life of its registrations. The
 * fake keeps labels by registration and listeners in a set, so the test can play the native side
 * by calling the listeners itself. Mounting must fill both, a choice must reach commitQuote once,
 * and unmounting must empty both.
 */
import { act, render } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { buildMessageContentLayout } from '../../message-content-layout'
import { MarkdownBody } from './markdown-body'
import { SelectionQuoteContext } from './selection-menu-text'

type Chosen = { registration: string; action: 'quote' | 'side-chat'; text: string }
/**
 * Hoisted because the mock factories below are moved above the imports and need this object by
 * then.
 */
const menu = vi.hoisted(() => ({
  labels: new Map<string, string[]>(),
  listeners: new Set<(chosen: Chosen) => void>(),
  attach: async (_view: number, registration: string, ...labels: string[]) =>
    void menu.labels.set(registration, labels),
  detach: async (registration: string) => void menu.labels.delete(registration),
  addListener(_event: string, listener: (chosen: Chosen) => void) {
    menu.listeners.add(listener)
    return { remove: () => menu.listeners.delete(listener) }
  },
}))
vi.mock('@/platform/device/native-module', () => ({
  findNativeModule: (name: string) => (name === 'ZephynSelectionMenu' ? menu : null),
}))
// The browser lays nothing out here and has no handles: every text says at once that it has a place.
vi.mock('@/ui/text/text', async () => {
  // Imported within the factory, which runs before the imports of this file are ready.
  const { useEffect } = await import('react')
  return {
    Text({ children, onLayout }: { children: React.ReactNode; onLayout?: (event: unknown) => void }) {
      // Stands in for the layout event: without it no handle would be looked up and nothing
      // attached.
      useEffect(() => onLayout?.({}), [])
      return <span>{children}</span>
    },
  }
})
// The rest of the module stays real. All texts share handle 7, so only the registration tells them
// apart.
vi.mock('react-native', async (original) => ({ ...(await original<object>()), findNodeHandle: () => 7 }))

test('running text, code and tables of a message can all be quoted, until they are gone', async () => {
  const quoted: string[] = []
  const text = 'Run this:\n\n```sh\nmake\n```\n\n| a |\n| - |\n| b |'
  const { unmount } = render(
    <SelectionQuoteContext value={{ commitQuote: (selected) => quoted.push(selected) }}>
      <MarkdownBody layout={buildMessageContentLayout({ screenWidth: 390 })} text={text} />
    </SelectionQuoteContext>,
  )
  // Lets effects and the promises they started settle before the labels are read.
  await act(async () => undefined)
  // Four texts attach. The second label belongs to the side chat, which the context value above
  // does not offer.
  expect([...menu.labels.values()]).toEqual(Array(4).fill([expect.stringMatching(/./), '']))

  // Each listener hears of each registration, 4 × 4 = 16 calls, yet only 4 quotes may result: this
  // fails if a listener stops comparing registrations.
  for (const registration of menu.labels.keys())
    for (const listener of menu.listeners) listener({ registration, action: 'quote', text: `part ${registration}` })
  expect(quoted).toEqual([...menu.labels.keys()].map((registration) => `part ${registration}`))

  unmount()
  expect([menu.labels.size, menu.listeners.size]).toEqual([0, 0])
})
