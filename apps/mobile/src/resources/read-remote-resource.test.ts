/*
 * Feeds getRemoteResource a made-up reply instead of a connection and looks at what survives. The
 * content of a test is spread over a valid reply, so each test names just the members it spoils,
 * even the ref.
 */
import { expect, test } from 'vitest'
import { getRemoteResource } from './read-remote-resource'

const ref = { collectionId: 'plugin-results', kind: 'card', id: 'one' }
const read = (content: object, primitives?: string[]) =>
  getRemoteResource(
    async () => ({ ref, revision: '1', display: { title: 'Card' }, links: [], ...content }) as never,
    { deviceId: 'computer', deviceName: 'Computer' },
    ref,
    'en',
    primitives,
  )
const block = (id: string, data: unknown) => ({ id, primitive: 'plugin-card-actions', fallbackMarkdown: '', data })
/**
 * nested(0) is an empty object at depth 0, so nested(12) ends at depth 12, the last one allowed,
 * and nested(13) goes one too deep.
 */
const nested = (levels: number): object => (levels === 0 ? {} : { in: nested(levels - 1) })

test('a block whose data would never end costs only itself', async () => {
  const blocks = [
    block('fine', nested(12)),
    block('deep', nested(13)),
    block('long', { list: Array(1_001).fill(0) }),
    block('sly', JSON.parse('{"constructor": 1}')),
    null,
  ]
  // Naming this primitive chooses the full reading; without it the data would be cut down before
  // its bounds were looked at.
  const whole = await read({ blocks }, ['plugin-card-actions'])
  expect(whole.blocks?.map(({ id }) => id)).toEqual(['fine'])
})

test('who draws no forms gets neither their actions nor data that nobody looks at', async () => {
  const actions = [
    { id: 'rename', label: 'Rename', fields: [] },
    { id: 'retry', label: 'Retry', disabled: null },
  ]
  const blocks = [{ ...block('picture', { url: 'https://garden.example/fern.png', secret: 'x' }), primitive: 'image' }]
  const plain = await read({ actions, blocks })
  // An own disabled member counts as true unless it is exactly false, so null disables.
  expect(plain.actions).toEqual([{ id: 'retry', label: 'Retry', disabled: true }])
  expect(plain.blocks?.[0]?.data).toEqual({ url: 'https://garden.example/fern.png' })
})

test('an answer about something else is refused', async () => {
  await expect(read({ ref: { ...ref, id: 'two' } })).rejects.toThrow('invalid remote resource response')
})
