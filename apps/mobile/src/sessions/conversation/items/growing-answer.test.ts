/*
 * Holds the shortcut for a growing answer against a full build of the same rows, and lists the
 * changes for which it must decline with null.
 */
import type { MessageRow } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { realLookingRows } from '../real-looking-rows'
import { growLastAnswer } from './growing-answer'
import { buildMobileMessageRenderItems } from './mobile-render-items'

const build = (rows: readonly MessageRow[]) => buildMobileMessageRenderItems(rows, { isSessionStreaming: true })
/**
 * The client id stays the same while the text grows, which makes it one row. The receipt changes
 * with the length, and the shortcut has to overlook that.
 */
const writing = (content: string, more = {}): MessageRow => ({
  ...{ id: '', clientId: 'live', role: 'assistant', content, createdAt: '2026-02-01T10:00:00.000Z' },
  ...{ agentMeta: { isStreaming: true }, cacheReceipt: content.length, ...more },
})

test('an answer that grows gives what building the whole conversation gives', () => {
  const said = realLookingRows()
  // Emphasis, a table, a citation mark and a code block are each cut at many points as the text
  // grows.
  const text =
    'Two **beds** are dry.\n\n| Bed | State |\n|---|---|\n| A | \ue200cite\ue202turn0\ue201dry |\n\n```ts\nwater(a)\n```\n'
  // Starts with three letters, because an answer that was still blank is refused.
  let [before, items] = [[...said, writing(text.slice(0, 3))], build([...said, writing(text.slice(0, 3))])]
  for (let length = 4; length <= text.length; length += 3) {
    const rows = [...said, writing(text.slice(0, length))]
    const grown = growLastAnswer(items, before, rows)
    expect(grown).toEqual(build(rows))
    // One item is new and all others are the very same objects.
    expect(grown?.filter((item, at) => item !== items[at])).toHaveLength(1)
    ;[before, items] = [rows, [...(grown ?? [])]]
  }
})

// Each case breaks one condition. In the picture case the opening mark was already there, so the
// added text alone would not show it.
test.each<[string, MessageRow[], MessageRow[]]>([
  ['its first word', [writing('')], [writing('Two')]],
  ['its end', [writing('Two')], [writing('Two beds', { agentMeta: { turnCompleted: true } })]],
  ['another row', [writing('Two')], [writing('Two'), writing('beds', { clientId: 'next' })]],
  ['a picture', [writing('See ![a](zqt-im')], [writing('See ![a](zqt-image://1)')]],
  ['a change further up', [writing('One', { clientId: 'a' }), writing('Two')], [writing('1'), writing('Two beds')]],
])('%s has the conversation built anew', (_, before, rows) => {
  expect(growLastAnswer(build(before), before, rows)).toBeNull()
})
