/*
 * Drives the controller with a clock moved by hand, a recognition that says what it is told and a
 * model that answers when the test wants. dictate() builds and starts all of it; `say` sends
 * stable text in, and `asked` collects the requests, each with its own `answer`. The tests follow
 * the text from there to the field, and read from the log why a request was skipped, dropped or
 * rejected.
 */
import { expect, test } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import type { AsrEvent } from '../recognition/asr-provider'
import type { RefinementOptions, RefineRequest } from './run-refinement'
import { VoiceInputController } from './voice-input-controller'
import { VoiceTimelineLogger } from './voice-timeline'

/** A dictation whose recognition and model say what the test lets them say. */
async function dictate(options: Partial<RefinementOptions> = {}, lastText?: string) {
  const clock = new ManualClock()
  const logger = new VoiceTimelineLogger()
  let hear: (event: AsrEvent) => void = () => {}
  const field = { text: '', preview: '', touched: false }
  const asked: (RefineRequest & { answer(refinedText: string): void })[] = []
  const done = async () => {}
  const controller = new VoiceInputController({
    ...{ clock, logger, stableWaitMs: 0 },
    asr: {
      ...{ start: done, stop: done, appendAudio() {} },
      async flushAudio() {
        // Text that comes only with the flush at the end, so a request begun at stop was made for
        // an older text.
        if (lastText) hear({ type: 'stable', text: lastText, at: 0 })
      },
      onEvent(listener) {
        hear = listener
      },
    },
    callbacks: {
      onDraftChanged(text) {
        field.text = text
      },
      onSubmitted(text) {
        field.text = text
        return { id: 'range', userTouched: false }
      },
    },
    refinement: {
      clock,
      refiner: {
        refine: (request) =>
          new Promise((resolve) => {
            const answer = (refinedText: string) =>
              resolve({ accepted: true, refinedText, basedOnText: request.text, sourceSegmentIds: [], elapsedMs: 1 })
            asked.push({ ...request, answer })
          }),
      },
      isRangeUserTouched: () => field.touched,
      applyRefinement(_, text) {
        field.text = text
        return true
      },
      onRefinementPreview(text) {
        field.preview = text
      },
      ...options,
    },
  })
  await controller.start()
  return {
    ...{ clock, controller, field, asked },
    say: (text: string) => hear({ type: 'stable', text, at: 0 }),
    reasons: () => logger.all().flatMap(({ type, reason }) => (/refine/.test(type) && reason ? [reason] : [])),
    async stop() {
      // Side by side, because the clock stands still by itself: a stop that waits for a timer
      // would never complete if it were awaited first.
      await Promise.all([controller.stop(), clock.advance(0)])
      await settle()
    },
  }
}

test('in a pause the sentences so far are polished, and what is said later follows them', async () => {
  const { clock, field, asked, say, stop, controller } = await dictate({ pauseRefinementEnabled: true })
  // The point in 3.5 has no space after it and ends no sentence, so this counts as one.
  say('water the 3.5 plants')
  await clock.advance(3_000)
  asked[0]?.answer('Water the plants.')
  await settle()
  expect(field.text).toBe('Water the plants.')
  say('water the 3.5 plants and then')
  // What was said after the polished part is added as it was heard.
  expect(field.text).toBe('Water the plants. and then')
  // No sentence more: nothing to ask for.
  await clock.advance(5_000)
  // There are more letters now, but still one sentence, so the second pause asks for nothing.
  expect(asked).toHaveLength(1)
  await stop()
  // The text has grown since the pause, so stopping sends all of it once more, and this last
  // request is answered.
  asked.at(-1)?.answer('Water the plants, and then …')
  await settle()
  expect([field.text, controller.currentState]).toEqual(['Water the plants, and then …', 'done'])
})

test.each([
  [1, ['one two'], ['final_request_reserved']],
  [2, ['one', 'one two'], ['final_text_changed']],
])('of %i requests one is kept for the final text', async (limit, texts, reasons) => {
  const dictation = await dictate({ refineRequestBudget: () => ({ sessionKey: 'a', limit }) }, 'one two')
  dictation.say('one')
  await dictation.stop()
  expect(dictation.asked.map(({ text }) => text)).toEqual(texts)
  expect(dictation.reasons()).toEqual(reasons)
})

test('a model is waited for as long as it writes, and not a word is lost when it stops', async () => {
  const { clock, field, asked, say, stop, controller, reasons } = await dictate()
  say('one two')
  await stop()
  for (const part of ['O', 'One', 'One, ']) {
    // Three times 7 s is 21 s in all, but each new part comes before 8 s of silence are full.
    await clock.advance(7_000)
    asked[0]?.onPartial?.(part)
  }
  expect([field.preview, controller.currentState]).toEqual(['One,', 'refining'])
  await clock.advance(8_000)
  expect([field.text, controller.currentState]).toEqual(['one two', 'done'])
  expect(reasons()).toEqual(['Refinement stopped producing text'])
  // No timer may be left running once the wait was given up.
  expect(clock.pending).toBe(0)
})

test.each(['corrected', 'cancelled'])('a text that was %s meanwhile is left alone', async (how) => {
  const { field, asked, say, stop, controller } = await dictate()
  say('one two')
  await stop()
  if (how === 'cancelled') await controller.cancel()
  else field.touched = true
  // The part and the answer both come too late: neither the preview nor the field may change.
  asked[0]?.onPartial?.('One')
  asked[0]?.answer('One, two.')
  await settle()
  expect([field.text, field.preview, controller.currentState]).toEqual(['one two', '', 'done'])
})
