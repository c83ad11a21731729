/*
 * Runs whole dictations against a test sandbox that stands in for the service, with recorded words
 * played into the microphone faster than they were spoken. Each test calls speak(), may disturb
 * the connection, the permission or the field's text while the dictation goes on, and then
 * compares the field with what was said. The sandbox, the access token and the imported modules
 * are set up once and shared, so a trouble that one test causes has to be cleared before the next
 * one begins.
 */
import { recordWords } from 'sandbox/recordings'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { startTestSandbox, type TestSandbox } from '../../../../packages/sandbox/src/testing/test-sandbox.ts'
import type { Dictation, DictationField } from './dictation'

const SAID = 'please water the tomatoes | add a test for dry days when nobody is home | my first garden | one two three'
/**
 * The bars belong to what is played, not to what is expected: "tomatoes | add" is to arrive as
 * "tomatoes add".
 */
const WRITTEN = SAID.replaceAll(' |', '')
const SPEED = 6
/**
 * Real milliseconds that the playback takes, roughly: a recording of length 48,000 gives (3,000 +
 * 200) / 6, about 533. One row below uses it to cut the connection 20 ms before the end.
 */
const LENGTH_MS = (recordWords(SAID).length / 16 + 200) / SPEED

/**
 * Filled in beforeAll, because the modules may only be loaded once the sandbox's address is known.
 * The import of the dictation at the top is for types alone and loads nothing.
 */
let sandbox: TestSandbox
let accessToken: string
let apiFetchRaw: typeof import('@/auth/api-fetch').apiFetchRaw
let createDictation: (field: () => DictationField) => Dictation

beforeAll(async () => {
  sandbox = await startTestSandbox()
  ;({ accessToken } = await sandbox.signIn('ada@example.com'))
  // The address of the service is fixed when the app is built.
  vi.stubEnv('EXPO_PUBLIC_SERVICE_ORIGIN', sandbox.origin)
  // Modules that were loaded earlier would keep the address they had read; after the reset the
  // imports below read the stubbed one.
  vi.resetModules()
  ;({ createDictation } = await import('./dictation'))
  ;({ apiFetchRaw } = await import('@/auth/api-fetch'))
})
afterAll(() => sandbox.close())
afterEach(async () => {
  await sandbox.control.troubleVoice({})
  await sandbox.control.clearFaults()
})

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** A text field, and somebody who speaks into it. */
async function speak(words = SAID, text = '') {
  // Imported here and not at the top: a module loaded before the reset would be another instance
  // than the one the dictation listens to.
  const microphone = await import('@/platform/sound/microphone.node')
  microphone.playIntoMicrophone(recordWords(words), { speed: SPEED })
  const field = { text }
  const dictation = createDictation(() => ({
    deviceId: 'laptop',
    account: {
      getAccessToken: async () => accessToken,
      refreshAccessToken: async () => accessToken,
      apiFetch: (path, options) => apiFetchRaw(path, { ...options, token: accessToken }),
    },
    // An empty selection at the end of the text, so with "Also" in the field it is 4 to 4.
    selection: () => ({ start: field.text.length, end: field.text.length }),
    target: {
      // Draft and test share this one field: what a test writes into it is what the dictation
      // reads next.
      readCurrentDraft: () => field.text,
      onDraftChanged(next) {
        field.text = next
      },
    },
  }))
  // Not awaited, so that a test can act while the microphone is still opening.
  const started = dictation.start()
  return { dictation, field, started, microphone }
}

test.each([
  ['nothing goes wrong', []],
  ['the service listens late', [[0, { readyAfterMs: 1_000 }]]],
  ['the connection is lost in the middle of a sentence', [[500, { awayMs: 200 }]]],
  [
    'it is lost twice, once at the end of a sentence',
    [
      [330, { awayMs: 100 }],
      [1_100, { awayMs: 700 }],
    ],
  ],
  ['it is lost before the last words are written down', [[LENGTH_MS - 20, { awayMs: 900 }]]],
] as const)('every word arrives once when %s', async (_, troubles) => {
  const begun = Date.now()
  const { dictation, field, microphone } = await speak()
  const troubled = (async () => {
    for (const [at, trouble] of troubles) {
      // The times count from the beginning, not from the trouble before: if the one at 330 is done
      // after 340 ms, the one at 1,100 waits another 760. A time already past gives a negative
      // pause, which ends at once.
      await pause(at - (Date.now() - begun))
      await sandbox.control.troubleVoice(trouble)
    }
  })()
  // Finishing closes the microphone, so doing it earlier would cut off words that are still to be
  // played.
  await vi.waitFor(() => expect(microphone.isRecordingOver()).toBe(true), { interval: 5, timeout: 10_000 })
  expect(await dictation.finish()).toBe(true)
  // Should setting a trouble fail, it shows here; it also keeps a late one from reaching into the
  // next test.
  await troubled
  expect(field.text).toBe(WRITTEN)
})

test('twice in one sentence the network is away for a while, and no word is missing or doubled', async () => {
  const sentence = `${WRITTEN} ${WRITTEN}`
  const { dictation, field, microphone } = await speak(sentence)
  // Here the pauses add up: the second absence begins no sooner than 1,400 ms after the first
  // pause did. Each lasts 2,000 / 6, about 333 ms.
  for (const at of [400, 1_000]) {
    await pause(at)
    await sandbox.control.troubleVoice({ awayMs: 2_000 / SPEED })
  }
  await vi.waitFor(() => expect(microphone.isRecordingOver()).toBe(true), { interval: 5, timeout: 10_000 })
  expect(await dictation.finish()).toBe(true)
  expect(field.text).toBe(sentence)
})

test('what the user types in front and corrects meanwhile stays, and the later words follow', async () => {
  const { dictation, field, microphone } = await speak(SAID, 'Also')
  await vi.waitFor(() => expect(field.text).toMatch(/tomatoes/), { interval: 5 })
  // Seven characters in front move everything that was dictated, so a place remembered as a plain
  // offset would now be wrong.
  field.text = `Hello. ${field.text}`
  await vi.waitFor(() => expect(field.text).toMatch(/test/), { interval: 5 })
  // By now a later sentence has arrived, so the correction is in older text. "cucumbers" is one
  // letter longer and moves the words behind it once more.
  field.text = field.text.replace('tomatoes', 'cucumbers')
  await vi.waitFor(() => expect(microphone.isRecordingOver()).toBe(true), { interval: 5, timeout: 10_000 })
  await dictation.finish()
  // The field began as "Also" without a space; the one before the first dictated word comes from
  // the dictation.
  expect(field.text).toBe(`Hello. Also ${WRITTEN.replace('tomatoes', 'cucumbers')}`)
})

test('let go before the service listens, the words still come; out of sight nobody is listened to', async () => {
  await sandbox.control.troubleVoice({ readyAfterMs: 1_200 })
  const { dictation, field, microphone } = await speak('one two three')
  await pause(400)
  // Called after 400 ms, while the service is only ready after 1,200. It is not awaited yet, to
  // see first that the microphone closes with the field still empty.
  const finished = dictation.finish()
  await vi.waitFor(() => expect(microphone.isMicrophoneOpen()).toBe(false))
  expect(field.text).toBe('')
  expect(await finished).toBe(true)
  expect(field.text).toBe('one two three')

  await sandbox.control.troubleVoice({})
  const next = await speak('my first garden')
  await vi.waitFor(() => expect(next.field.text).toMatch(/garden/))
  const app = await import('@/platform/device/app-state.node')
  app.setAppState('background')
  // Nobody calls finish() here: going to the background ends the run, and "done" means that its
  // words were still written down.
  await vi.waitFor(() => expect(next.dictation.status.get().state).toBe('done'))
  // The app's state is shared with later tests. Coming back must not open the microphone again
  // either.
  app.setAppState('active')
  expect(microphone.isMicrophoneOpen()).toBe(false)
})

test.each([
  ['the microphone is refused', /may not use the microphone/, async () => {}],
  [
    'there were too many requests',
    /^Too many dictations/,
    () => sandbox.control.faultHttp({ path: '/api/voice/sessions', status: 429, code: 'RATE_LIMITED' }),
  ],
  ['the service never answers', /doesn’t answer/, () => sandbox.control.troubleVoice({ isSilent: true })],
])('one sentence says that %s; the microphone is off and the text stays', async (name, sentence, trouble) => {
  await trouble()
  const microphone = await import('@/platform/sound/microphone.node')
  // The row's name decides whether the microphone is allowed, so the word "refused" in the first
  // row has to stay.
  microphone.allowMicrophone(!name.includes('refused'))
  const { dictation, field } = await speak(SAID, 'Kept')
  await vi.waitFor(() => expect(dictation.status.get().error).toMatch(sentence), { timeout: 20_000 })
  microphone.allowMicrophone(true)
  expect(field.text).toBe('Kept')
  await vi.waitFor(() => expect(microphone.isMicrophoneOpen()).toBe(false))
  // A closed microphone does not show that the connection is gone, so the service is asked too.
  await vi.waitFor(async () => expect((await sandbox.control.voiceReport()).open).toBe(0))
})
