/*
 * Feeds drafts to the tracker on a clock moved by hand and compares the requests it submits. Each
 * row lists the drafts in order and the corrected texts that should be told.
 */
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { createMobileVoiceDictionaryLearningTracker, type DictionaryLearningRequest } from './learning-tracker'

/**
 * "Foo bar" stands at 6 to 13, which leaves "Hello " before it and "!" behind it. The double space
 * in the raw text must come out as one.
 */
const REFINED = { draft: 'Hello Foo bar!', start: 6, end: 13, refinedText: 'Foo bar', rawTranscriptText: 'foo  bar' }

test.each([
  ['a corrected word is told once it has rested', ['Hello Fu!', 'Hello Fubar!'], ['Fubar']],
  ['one that was put back is not', ['Hello Fubar!', 'Hello Foo bar!'], []],
  ['nor is one of a text that went on elsewhere', ['Hello Fubar!', 'Well, Hello Fubar!'], []],
  ['nor a text that is gone', ['Hello !'], []],
])('%s', async (_, drafts, learnt) => {
  const clock = new ManualClock()
  const requests: DictionaryLearningRequest[] = []
  const tracker = createMobileVoiceDictionaryLearningTracker({ submit: (request) => requests.push(request), clock })
  tracker.captureRefinedInsertion({ ...REFINED, uiLanguage: 'en' })
  for (const draft of drafts) {
    tracker.inspectDraft(draft)
    // Shorter than the 15 seconds of rest, so nothing is told between drafts; the 5 seconds after
    // the loop complete the rest of the last one.
    await clock.advance(10_000)
  }
  expect(requests).toEqual([])
  await clock.advance(5_000)
  expect(requests).toEqual(
    learnt.map((afterText) => ({
      ...{ source: 'mobile', rawTranscriptText: 'foo bar', beforeText: 'Foo bar', afterText },
      context: { uiLanguage: 'en', selectionBefore: 'Hello', selectionAfter: '!' },
    })),
  )
  // A tracker that gave up must not leave a timer behind either.
  expect(clock.pending).toBe(0)
})
