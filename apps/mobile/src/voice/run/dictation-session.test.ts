/*
 * Runs whole dictations against a sandbox service, with recorded words played in as the
 * microphone. Each test speaks the same three sentences through speak(), waits until the recording
 * is over, stops the session and compares the returned text with the field, the errors or the
 * history. The sandbox, the account and the loaded modules are shared by all tests. Trouble that a
 * test makes at the service is taken back after it.
 */
import { recordWords } from 'sandbox/recordings'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { startTestSandbox, type TestSandbox } from '../../../../../packages/sandbox/src/testing/test-sandbox.ts'
import type { AsrEntry } from '../service/voice-credential'
import type { VoiceAccount } from '../service/voice-run-context'
import type { DictationSessionOptions } from './dictation-session'

const SAID = 'please water the tomatoes | add a test for dry days when nobody is home | one two three'
/**
 * Drops each bar together with the space before it, so the sentences are joined by single spaces.
 */
const WRITTEN = SAID.replaceAll(' |', '')
/**
 * The text expected from the sandbox's model: a capital P in front and a full stop at the end,
 * "Please water … one two three."
 */
const POLISHED = `P${WRITTEN.slice(1)}.`
const SPEED = 6

let sandbox: TestSandbox
let account: VoiceAccount
let accessToken: string
let modules: Awaited<ReturnType<typeof load>>

/**
 * Imported on demand, because a static import would run these modules before the sandbox has an
 * origin to give them. The type imports above load nothing.
 */
const load = async () => ({
  ...(await import('@/auth/api-fetch')),
  ...(await import('./dictation-session')),
  ...(await import('../service/voice-credential')),
  ...(await import('../service/voice-run-context')),
  ...(await import('../history/voice-history')),
  ...(await import('@/platform/sound/microphone.node')),
})

beforeAll(async () => {
  sandbox = await startTestSandbox()
  ;({ accessToken } = await sandbox.signIn('ada@example.com'))
  // The address of the service is fixed when the app is built.
  vi.stubEnv('EXPO_PUBLIC_SERVICE_ORIGIN', sandbox.origin)
  // Modules that were already evaluated would keep the old environment, so the cache is emptied
  // between setting the origin and loading.
  vi.resetModules()
  modules = await load()
  account = {
    getAccessToken: async () => accessToken,
    refreshAccessToken: async () => accessToken,
    apiFetch: (path, options) => modules.apiFetchRaw(path, { ...options, token: accessToken }),
  }
})
afterAll(() => sandbox.close())
// An empty setting ends the trouble, so that one test's failures don't reach the next.
afterEach(() => sandbox.control.troubleVoice({}))

/** Speaks all of it into an empty field. */
async function speak(
  change: { asr?: Partial<AsrEntry>; refinementEnabled?: boolean },
  options: Partial<DictationSessionOptions> = {},
) {
  const managed = modules.createMobileZephynVoiceCredential('laptop')
  const asr = { ...managed.asr, ...change.asr }
  const { refinementEnabled = false } = change
  const credential = { ...managed, asr, asrProviderChain: [asr], settings: { ...managed.settings, refinementEnabled } }
  const context = new modules.MobileZephynVoiceRunContext(account)
  const field = { text: '' }
  const errors: string[] = []
  // Loaded before the session is created, so the words are there when start() opens the
  // microphone.
  modules.playIntoMicrophone(recordWords(SAID), { speed: SPEED })
  const session = modules.createMobileVoiceControllerSession({
    credential,
    connectionProvider: context.createAsrConnection,
    target: {
      readCurrentDraft: () => field.text,
      onDraftChanged(next) {
        field.text = next
      },
    },
    refinement: {
      refinerTargetProvider: context.createRefinerTarget,
      refineRequestBudget: context.refineRequestBudget,
      warmRefiner: context.warmRefiner,
    },
    onStateChanged() {},
    onError: (message) => errors.push(message),
    ...options,
  })
  await session.start()
  // Polls every 5 ms, so that stop() comes soon after the last word; a recording that isn't over
  // after 10 s fails the test.
  const spoken = () => vi.waitFor(() => expect(modules.isRecordingOver()).toBe(true), { interval: 5, timeout: 10_000 })
  return { session, field, errors, spoken }
}

test.each([
  ['qwen-realtime-asr', { protocolProfile: 'qwen-asr-server-vad' }],
  ['openai-realtime-asr', { protocolProfile: 'openai-transcription-manual' }],
  [
    'volcengine-sauc',
    { mode: 'provider-native-websocket', protocolProfile: 'volcengine-sauc-duration', resourceId: 'speech' },
  ],
])('%s writes down every word, also when the connection is lost in a sentence', async (provider, entry) => {
  // Asks for a new session, and so a new ticket, at every connection. While the service is away
  // this throws, and the dictation has to get over it by itself.
  const connectionProvider = async (asrProvider: string) => {
    const body = { mode: 'dictation', asrProvider }
    const { status, body: made } = await sandbox.call('POST', '/api/voice/sessions', { token: accessToken, body })
    if (status !== 200) throw new Error(`The service is away: ${status}`)
    return { websocketUrl: made.asr.websocketUrl, authorizationToken: made.ticket }
  }
  const { session, field, errors, spoken } = await speak({ asr: { provider, ...entry } }, { connectionProvider })
  // At six times the speed, half a second is about three seconds of the recording, so the
  // connection goes while words are still being spoken.
  await new Promise((resolve) => setTimeout(resolve, 500))
  await sandbox.control.troubleVoice({ awayMs: 300 })
  await spoken()
  expect(await session.stop()).toBe(WRITTEN)
  expect(errors).toEqual([])
  expect(field.text).toBe(WRITTEN)
})

test('a polished text takes the place of the spoken one, in the field and in the history', async () => {
  const onRefinementApplied = vi.fn()
  const { session, spoken } = await speak(
    { refinementEnabled: true },
    {
      recordHistory: (text) => modules.recordMobileVoiceInputHistoryForHost('laptop', text),
      updateHistoryEntry: (id, text) => modules.updateMobileVoiceInputHistoryEntryForHost('laptop', id, text),
      onRefinementApplied,
    },
  )
  await spoken()
  expect(await session.stop()).toBe(POLISHED)
  // The field was empty before, so the insertion covers all of it and `draft` equals the refined
  // text.
  expect(onRefinementApplied).toHaveBeenCalledWith({
    ...{ draft: POLISHED, start: 0, end: POLISHED.length },
    ...{ refinedText: POLISHED, rawTranscriptText: WRITTEN },
  })
  // stop() doesn't wait for the history to be updated, hence the polling. Exactly one entry shows
  // that the polished text replaced the spoken one and wasn't added to it.
  await vi.waitFor(async () => expect(await modules.getMobileVoiceInputHistoryForHost('laptop')).toEqual([POLISHED]))
})

test.each(['refuses', 'breaks', 'chats'] as const)('the spoken text stays when the model %s', async (refiner) => {
  await sandbox.control.troubleVoice({ refiner })
  const { session, errors, spoken } = await speak({ refinementEnabled: true })
  await spoken()
  expect(await session.stop()).toBe(WRITTEN)
  expect(errors).toEqual([])
})

test('what the user corrects while the model writes is not written over', async () => {
  const { session, field, spoken } = await speak({ refinementEnabled: true })
  await spoken()
  const stopped = session.stop()
  // The spoken text stands in the field only until the model has answered. Polling every
  // millisecond catches that moment, so that the correction comes before the answer.
  await vi.waitFor(() => expect(field.text).toBe(WRITTEN), { interval: 1 })
  field.text = field.text.replace('tomatoes', 'cucumbers')
  // stop() returns what the field holds, so the user's word must be in its result too.
  expect(await stopped).toBe(WRITTEN.replace('tomatoes', 'cucumbers'))
})
