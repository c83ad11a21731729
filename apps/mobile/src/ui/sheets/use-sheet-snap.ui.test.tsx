/*
 * Checks that reopening a sheet resets its height before the surface first renders, not in a later
 * update.
 */
import { act, render } from '@testing-library/react'
import { type PropsWithChildren, useState } from 'react'
import { SafeAreaProvider } from 'react-native-safe-area-context'
import { expect, test } from 'vitest'
import type { ContextSheetSnap } from './snap-heights'
import { useSheetSnap } from './use-sheet-snap'

const firstSnaps: ContextSheetSnap[] = []
let pullUp = () => {}

function Surface({ snap, onSnapChange }: Pick<ReturnType<typeof useSheetSnap>, 'snap' | 'onSnapChange'>) {
  // A state initialiser runs once per mount, so each opening adds one entry: the snap of its first
  // render.
  useState(() => firstSnaps.push(snap))
  pullUp = () => onSnapChange('full')
  return null
}

/**
 * The hook stays mounted while the surface goes, so a pulled-up snap would outlive the closing if
 * the hook did not reset it.
 */
function Sheet({ visible }: { visible: boolean }) {
  const sheet = useSheetSnap(visible)
  return visible ? <Surface {...sheet} /> : null
}

const phone = {
  frame: { x: 0, y: 0, width: 400, height: 800 },
  insets: { top: 0, right: 0, bottom: 0, left: 0 },
}
/**
 * Ready metrics give the hook its insets in the very first render.
 */
const InWindow = ({ children }: PropsWithChildren) => (
  <SafeAreaProvider initialMetrics={phone}>{children}</SafeAreaProvider>
)

test('a sheet that was pulled up opens half high the next time, from its first frame', () => {
  const { rerender } = render(<Sheet visible />, { wrapper: InWindow })
  act(() => pullUp())
  rerender(<Sheet visible={false} />)
  rerender(<Sheet visible />)
  expect(firstSnaps).toEqual(['half', 'half'])
})
