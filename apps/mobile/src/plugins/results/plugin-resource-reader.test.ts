/*
 * Drives `PluginResourceReader` with a manual clock and scripted answers, so delays and refreshes
 * pass without real waiting. `start` wires the reader to a `seen` record, which counts reads,
 * holds what was last shown and lets a test move the app to the background.
 */
import { expect, test } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import type { RemoteBlock } from '@/resources/remote-resource-blocks'
import { type PluginResource, PluginResourceReader } from './plugin-resource-reader'

const text: RemoteBlock = { id: 'text', primitive: 'markdown', fallbackMarkdown: 'Sown' }
const pullRequest = (url: string): RemoteBlock => ({
  ...{ id: 'actions', primitive: 'plugin-card-actions', fallbackMarkdown: '' },
  data: { items: [{ url }] },
})

function start(answers: (readonly RemoteBlock[] | Error)[]) {
  const clock = new ManualClock()
  const seen = { reads: 0, shown: null as PluginResource | null, isForeground: true }
  const reader = new PluginResourceReader({
    clock,
    isForeground: () => seen.isForeground,
    read: async () => {
      // The last answer repeats, so a single entry serves any number of reads.
      const answer = answers[Math.min(seen.reads++, answers.length - 1)]
      if (answer instanceof Error) throw answer
      return { callId: 'one', blocks: answer ?? [] }
    },
    show: (next) => {
      seen.shown = next(seen.shown)
    },
  })
  return { clock, reader, seen }
}

test('changes that come together are read once, and nothing is read behind the user’s back', async () => {
  const { clock, reader, seen } = start([[text]])
  await reader.load()
  reader.noteChange()
  reader.noteChange()
  await clock.advance(200)
  await settle()
  // One read from `load` and one for both notes, since the second note finds a timer already
  // waiting.
  expect(seen.reads).toBe(2)
  seen.isForeground = false
  reader.noteChange()
  await clock.advance(200)
  // The timer still fires, but `load` returns before it reads.
  expect(seen.reads).toBe(2)
})

test('only a card with a pull request is read again each minute', async () => {
  // Expected reads after a minute: the first load plus one refresh for the pull request, the first
  // load alone for the issue.
  const urls = { 'https://github.com/garden/diary/pull/48': 2, 'https://github.com/garden/diary/issues/48': 1 }
  for (const [url, reads] of Object.entries(urls)) {
    const { clock, reader, seen } = start([[pullRequest(url)]])
    await reader.load()
    await clock.advance(60_000)
    expect(seen.reads, url).toBe(reads)
    reader.end()
  }
})

test('a card stays through a lost connection and goes when the computer no longer has it', async () => {
  const { reader, seen } = start([[text], new Error('timed out'), new Error('[NOT_FOUND] card')])
  await reader.load()
  await reader.load()
  // A timeout does not match the pattern for a missing card, so the blocks stay and only `error`
  // changes.
  expect(seen.shown).toEqual({ callId: 'one', blocks: [text], error: true })
  await reader.load()
  expect(seen.shown).toEqual({ error: true })
})
