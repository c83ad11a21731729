/*
 * Sends a series of layouts through the hook: a width of zero or a change by a fraction leaves the
 * width alone, a real change is followed.
 */
import { act, renderHook } from '@testing-library/react'
import type { LayoutChangeEvent } from 'react-native'
import { expect, test } from 'vitest'
import { useReadableWidth } from './use-readable-width'

test('a conversation keeps its width while another screen hides it', () => {
  const { result } = renderHook(useReadableWidth)
  const widths = [500, 0, 500.4, 420].map((width) => {
    act(() => result.current.onLayout({ nativeEvent: { layout: { width } } } as LayoutChangeEvent))
    return result.current.width
  })
  expect(widths).toEqual([500, 500, 500, 420])
})
