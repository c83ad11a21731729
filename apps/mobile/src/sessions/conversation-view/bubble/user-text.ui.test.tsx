import { render } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { textStyles } from '@/theme/tokens'
import type { MessageRowActions } from '../row-actions'
import { UserText } from './user-text'

/** The system draws text larger, and with it the height of every line. */
const line = textStyles.bodyRelaxed.lineHeight * 1.15
const text = vi.hoisted(() => ({ height: 0 }))
vi.mock('react-native', async (original) => {
  const { useLayoutEffect } = await import('react')
  const platform = await original<typeof import('react-native')>()
  return {
    ...platform,
    useWindowDimensions: () => ({ width: 390, height: 800, scale: 2, fontScale: 1.15 }),
    View({ children, onLayout, style }: import('react-native').ViewProps) {
      useLayoutEffect(() => void onLayout?.({ nativeEvent: { layout: text } } as never))
      return <div style={platform.StyleSheet.flatten(style) as object}>{children}</div>
    },
  }
})
vi.mock('../markdown/markdown-body', () => ({ MarkdownBody: () => null }))

test.each([
  { lines: 12, shown: 12 },
  { lines: 13, shown: 8 },
])('of $lines lines in larger text, $shown are shown, none of them cut', ({ lines, shown }) => {
  text.height = lines * line
  const actions = { screenWidth: 390 } as MessageRowActions
  const { container } = render(
    <UserText body="text" tokens={[]} itemKey="1" clientId="1" isAutomatic={false} actions={actions} />,
  )
  const { maxHeight } = (container.firstElementChild as HTMLElement).style
  expect(maxHeight ? Number.parseFloat(maxHeight) / line : lines).toBeCloseTo(shown)
})
