/*
 * Pins down how untrusted style and drawing members are narrowed to an allowed set, and which
 * addresses count as a YouTube video. The style tests feed bare nodes straight to the readers,
 * with and without a palette, and compare whole results, so an extra member fails as surely as a
 * missing one.
 */
import { expect, test } from 'vitest'
import { youtubeVideo } from '../markdown/video-links'
import type { RichNode } from './rich-answer-nodes'
import { type RichPalette, richVector, richVisualStyle } from './rich-answer-style'

/**
 * Each role has its own text, so an expected colour shows which role was looked up.
 */
const palette: RichPalette = {
  primary: '#1',
  secondary: '#2',
  tertiary: '#3',
  success: '#4',
  warning: '#5',
  danger: '#6',
  border: '#7',
}
const node = (props: Record<string, unknown>): RichNode => ({ id: 'n', kind: 'svg', props, children: [] })

test('a style keeps only what is listed', () => {
  const style = {
    color: 'danger',
    borderWidth: 3,
    opacity: 4,
    width: '50%',
    height: '5px',
    fontWeight: 700,
    textAlign: 'top',
    fontFamily: 'a;b',
    position: 'fixed',
    constructor: 1,
  }
  // Opacity 4 is clamped to 1 and the number 700 becomes text, while '5px' is dropped because a
  // height is a number, a percentage or auto.
  const kept = { opacity: 1, width: '50%', fontWeight: '700' }
  expect(richVisualStyle(node({ style }))).toEqual({ ...kept, borderWidth: 1 })
  expect(richVisualStyle(node({ style }), palette)).toEqual({
    ...kept,
    color: '#6',
    borderWidth: 1,
    borderStyle: 'solid',
    borderColor: '#7',
  })
  // A palette alone adds no border: the negative width is refused first, so nothing asks for one.
  expect(richVisualStyle(node({ style: { borderWidth: -2, color: 'constructor' } }), palette)).toEqual({})
})

// The leading space yields an empty first part, which makes five parts instead of four.
test.each([
  ['0,0,10,20', '0 0 10 20'],
  [[0, 0, 10, 20], '0 0 10 20'],
  [' 0 0 10 20', '0 0 640 360'],
  ['0 0 0 20', '0 0 640 360'],
  ['0 0 10', '0 0 640 360'],
])('the view box %j becomes %s', (viewBox, expected) => {
  expect(richVector(node({ viewBox }), palette).viewBox).toBe(expected)
})

test('a drawing holds known shapes with checked attributes', () => {
  const shapes = [
    { type: 'path', d: 'M0 0 url(x)', fill: '#f00', stroke: 'success', transform: 'rotate(4) scale(2)', onload: 'x' },
    { type: 'image', href: 'x' },
    { type: 'text', text: 5, x: 1 },
  ]
  expect(richVector(node({ shapes }), palette).shapes).toEqual([
    { type: 'path', props: { stroke: '#4', transform: 'rotate(4) scale(2)' } },
    { type: 'text', props: { x: 1 }, text: '5' },
  ])
  expect(richVector(node({ shapes: Array(3000).fill({ type: 'line' }) }), palette).shapes).toHaveLength(2048)
})

const ID = 'a_B-3456789'
// 1h2m3s is 3600 + 120 + 3 = 3723 seconds, and start wins over t when both are there.
test.each([
  [`https://youtu.be/${ID}/?t=1h2m3s`, 3723],
  [`http://m.youtube.com:80/watch?v=${ID}&start=90&t=5`, 90],
  [`https://www.youtube-nocookie.com/embed/${ID}?t=soon`, 0],
  [`https://youtube.com/shorts/${ID}`, 0],
])('%s is a video', (address, start) => {
  expect(youtubeVideo(address)).toMatchObject({
    id: ID,
    watch: `https://www.youtube.com/watch?v=${ID}${start ? `&t=${start}` : ''}`,
  })
})

test.each([
  `https://youtu.be:8080/${ID}`,
  `https://me@youtu.be/${ID}`,
  `https://youtube.com/watch?v=${ID.slice(1)}`,
  `https://evil.com/${ID}`,
  ID,
])('%s is none', (address) => {
  expect(youtubeVideo(address)).toBeNull()
})
