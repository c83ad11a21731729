/*
 * Drives the import model against a test computer, with a manual clock in place of real waiting.
 * Each start of the app gets a new model, clock and preview map, while the computer and the kept
 * request live on, which is how a killed app is played. The tests then look at the model's state
 * and at the companions the computer lists.
 */
import { startComputer } from 'computer/testing/test-phone'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { CompanionImport } from './companion-import'
import { type PreviewOrigin, remoteCompanionImportApi } from './import-client'
import { importTransport } from './import-transport'
import { keptImport } from './kept-import'

/**
 * As long as the model's own pause between two questions, so one advance is enough to end a pause.
 */
const POLL_MS = 1_000
let computer: ReturnType<typeof startComputer>
beforeEach(async () => {
  computer = startComputer()
  await computer.phone.open()
})
// The kept request outlives a model, so it is forgotten here or the next test would begin with
// this one's import.
afterEach(async () => {
  await keptImport('computer').forget()
  await computer.end()
})

/** The app after a start, on what the phone has kept. */
function startApp() {
  const clock = new ManualClock()
  const previews = new Map<string, PreviewOrigin>()
  const line = { losesAnswers: false }
  const invoke = async (_deviceId: string, channel: string, args: unknown[] = []) => {
    // The computer is asked before the error is thrown: it has done the work, and just the answer
    // is lost. Channels with another ending still answer.
    const answer = await computer.phone.invoke(channel, ...args)
    if (line.losesAnswers && channel.endsWith(':invoke')) throw new Error('[INVOKE_TIMEOUT]')
    return answer
  }
  const { read, submit } = importTransport({ invoke, openLink: async () => undefined } as never, 'computer', 'en')
  const model = new CompanionImport({
    ...{ api: remoteCompanionImportApi(read, submit, previews), previews, kept: keptImport('computer') },
    ...{ isOnline: () => true, locale: 'en', portrait: 'face', clock },
  })
  const status = () => {
    const receipt = model.state.get().job?.receipt
    return typeof receipt === 'string' ? receipt : receipt?.status
  }
  /** Until the computer is through, or says no more. */
  const follow = async (work: Promise<void>) => {
    let isOver = false
    void work.finally(() => {
      isOver = true
    })
    // Advancing the clock ends the model's pause; the real millisecond after it lets the
    // computer's reply come through before the next round.
    while (!isOver) {
      await clock.advance(POLL_MS)
      await new Promise((resolve) => setTimeout(resolve, 1))
    }
  }
  return { model, line, status, follow }
}
const names = async () => {
  const client = { protocolVersion: 1, primitives: [] }
  const reply = await computer.phone.invoke('tamber:remote-resources:list', { client, collectionId: 'teammates' })
  return (reply.items as { display: { title: string } }[]).map(({ display }) => display.title)
}

test('an import whose answers are lost, in an app that is killed, happens once', async () => {
  const before = startApp()
  await before.model.show()
  await before.model.choose('openclaw-clover')
  expect(before.model.state.get()).toMatchObject({ name: 'Clover', avatar: 'face' })
  expect(before.model.state.get().selected).toHaveLength(20_000)
  before.line.losesAnswers = true
  await before.model.start()
  // The request was kept before it was sent, so the next model finds it and asks after the same
  // request id instead of sending a second import.
  expect(before.model.state.get().failure).not.toBeNull()

  const after = startApp()
  await after.follow(after.model.show())
  expect(after.status()).toBe('complete')
  expect((await names()).filter((name) => name === 'Clover')).toHaveLength(1)
  // What is over is not shown again.
  const later = startApp()
  // A complete import is forgotten at the end of following it, so this start reads the sources
  // instead.
  await later.model.show()
  expect(later.model.state.get()).toMatchObject({ job: null, sources: [{ name: 'Basil' }, { name: 'Clover' }] })
})

test('what needs attention is still there after a start, and the same import goes on', async () => {
  const before = startApp()
  await before.model.show()
  await before.model.choose('hermes-basil')
  await before.follow(before.model.start())
  expect(before.status()).toBe('needs-attention')
  const after = startApp()
  await after.model.show()
  expect(after.status()).toBe('needs-attention')
  // "needs-attention" does not clear the kept request. Retrying sends it again under its old id,
  // so the computer ends up with one Basil.
  await after.follow(after.model.retry())
  expect(after.status()).toBe('complete')
  expect((await names()).filter((name) => name === 'Basil')).toHaveLength(1)
})

test('after a lost answer, a changed selection does not make a second companion', async () => {
  const { model, line, status, follow } = startApp()
  await model.show()
  await model.choose('hermes-basil')
  line.losesAnswers = true
  await model.start()
  line.losesAnswers = false
  model.change({ name: 'Thyme' })
  model.toggle(['shop'], false)
  // The changed request differs from the kept one, so the model first asks what became of that. It
  // is under way, and is followed in place of sending Thyme.
  await follow(model.start())
  expect([status(), model.state.get().job?.name]).toEqual(['needs-attention', 'Basil'])
  expect(await names()).not.toContain('Thyme')
})

test('a name that is taken can be changed, and the import is a new one', async () => {
  const { model, status, follow } = startApp()
  await model.show()
  await model.choose('openclaw-clover')
  model.change({ name: 'Fern' })
  await model.start()
  // A taken name is a lasting failure: the kept request and the job go, but the preview stays, so
  // the next start builds a request with a new id.
  expect(model.state.get()).toMatchObject({ failure: { code: 'IMPORT_NAME_EXISTS' }, job: null })
  model.change({ name: 'Clover' })
  await follow(model.start())
  expect(status()).toBe('complete')
})

test('a sheet that was closed while it read can be used again', async () => {
  const { model } = startApp()
  await model.show()
  const reading = model.choose('hermes-basil')
  // While hidden, the model ignores the preview that arrives. The busy flag is cleared all the
  // same, or the sheet would open locked.
  model.hide()
  await reading
  await model.show()
  expect(model.state.get()).toMatchObject({ isBusy: false, preview: null })
})
