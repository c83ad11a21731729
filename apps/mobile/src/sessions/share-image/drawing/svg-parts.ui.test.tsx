/*
 * Renders one bubble with `react-native-svg` in a test DOM and checks its text lines and the
 * clipping of its vector.
 */
import { render } from '@testing-library/react'
import Svg from 'react-native-svg'
import { expect, test } from 'vitest'
import { SvgBubbleView } from './svg-parts'

test('a browser draws the lines of a message, and its drawings within their boxes', () => {
  const box = { x: 0, y: 0, width: 80, height: 40 }
  const text = { x: 0, y: 12, lines: ['Sow early', 'Water late'], fontSize: 12, lineHeight: 16, color: 'black' }
  const vector = { viewBox: '0 0 8 4', shapes: [{ type: 'circle' as const, props: { r: 2 } }] }
  const bubble = { ...box, textBlocks: [text], vectors: [{ ...box, color: 'green', vector }] }
  const { container } = render(
    <Svg>
      <SvgBubbleView bubble={bubble} clipPrefix="beds" />
    </Svg>,
  )
  // Blanks come out as no-break spaces, because drawings would swallow repeated ones.
  expect([...container.querySelectorAll('text > tspan')].map((line) => line.textContent)).toEqual([
    'Sow\u00a0early',
    'Water\u00a0late',
  ])
  // The circle is clipped only if the group around it names the very id that the clip path
  // carries; a mismatch would not show in the markup otherwise.
  const clip = container.querySelector('circle')?.closest('[clip-path]')?.getAttribute('clip-path')
  expect(clip).toBe(`url(#${container.querySelector('clipPath')?.id})`)
})
