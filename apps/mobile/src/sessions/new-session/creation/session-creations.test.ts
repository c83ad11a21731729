/*
 * Runs session creations against a simulated phone and computer, and checks what remains on both
 * when a task is deleted, interrupted or put away at an awkward moment. Each test starts its own
 * phone in one shared world, brings a record into the outbox, and waits for the effect to show
 * before it asserts. The phone is killed at the end of each test, the world after all of them.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { createMobileTamberTransport } from '@/device-link/provider/host-transport'
import { NOTHING_ATTACHED } from '../../composer/attachments/claimed-attachments'
import { textComposerDocument } from '../../composer/document/composer-document'
import { COMPUTER, createWorld } from '../../outbox/testing/outbox-world'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import type { NewSessionDraft } from '../draft/new-session-draft'
import { persistNewSessionCreationDraft } from './submit-draft'

/**
 * The empty `team` matters: an object is truthy, so a creation that succeeds would call
 * `startTeam`. Without it the first test would pass for the wrong reason.
 */
const DRAFT = {
  ...{ firstMessage: '', workspaceKind: 'dialogue', workingDir: '', agentKind: 'claude-code', model: 'sonnet-5' },
  ...{ providerId: 'anthropic', effort: 'low', permissionMode: 'default', fastMode: false, team: {} },
} as unknown as NewSessionDraft

const world = createWorld()
afterAll(() => world.end())
const isThere = (sessionId: string) =>
  world.record.sessions().some(({ id, status }) => id === sessionId && status !== 'deleted')

/** A phone whose computer is within reach. */
async function startPhone() {
  const phone = world.startPhone()
  await world.until(() => phone.runtime.state.published.get().status === 'online')
  await phone.outbox.ready()
  return phone
}

test('a task that is deleted while its computer makes it leaves nothing there, and its team does not start', async () => {
  const phone = await startPhone()
  const { openLink, invoke } = phone.runtime.operations
  const transport = createMobileTamberTransport({ deviceId: COMPUTER, invoke })
  const record = await persistNewSessionCreationDraft(
    {
      ...{ deviceId: COMPUTER, deviceName: 'Desk', draft: DRAFT, planMode: false, scope: 'new' },
      ...{ document: textComposerDocument('Not this'), attachments: NOTHING_ATTACHED, recovering: null },
    },
    phone.outbox,
  )
  const { sessionId } = record.item
  let answer = (): void => undefined
  // The computer really makes the session, but its answer is held until `answer()` is called. That
  // opens the gap in which the session exists and the phone does not know it yet.
  const createSession: typeof transport.createSession = async (options) => {
    const made = await transport.createSession(options)
    await new Promise<void>((resolve) => {
      answer = resolve
    })
    return made
  }
  const startTeam = vi.fn()
  // Not awaited, since the promise cannot settle before the held answer is let through.
  void phone.creations.startNewSessionCreation(record, {
    ...{ openLink, startTeam },
    transport: { ...transport, createSession },
  })
  await world.until(() => isThere(sessionId))
  await world.pass(1_000)
  // Giving up has to come before the answer. The creation then meets a record that is given up,
  // throws instead of noting the session as made, and never gets to the team.
  await phone.creations.giveUpNewSession(sessionId)
  answer()
  await world.until(() => phone.outbox.getSnapshot().length === 0)
  expect(isThere(sessionId)).toBe(false)
  expect(startTeam).not.toHaveBeenCalled()
  phone.kill()
})

test('a text that came back after the app had ended goes out only by the user’s own hand', async () => {
  const phone = await startPhone()
  const sessionId = world.addSession()
  const creation = { draft: DRAFT, deviceName: 'Desk', askedAt: world.clock.now(), interrupted: true, editReady: true }
  await phone.send(sessionId, 'first', 'Begin with this', {
    ...{ state: 'failed', suspended: true },
    creation: { ...creation, edited: { draft: DRAFT } },
  })
  // The session that nobody has written to goes.
  await world.until(() => phone.find('first')?.creation?.sessionGone === true)
  expect(isThere(sessionId)).toBe(false)
  // Only the session goes; the record stays, still failed, so the text is not lost.
  expect(phone.find('first')).toMatchObject({ state: 'failed', creation: { sessionGone: true } })
  phone.kill()
})

test('a task that is put away before its first message has arrived is not brought back by it', async () => {
  const phone = await startPhone()
  const creation = { draft: DRAFT, deviceName: 'Desk', made: true }
  // The status also serves as the id of the message, which is how `phone.find(status)` gets it
  // back below.
  for (const status of ['archived', 'deleted'] as const) {
    const sessionId = world.addSession()
    await phone.send(sessionId, status, 'Later', { state: 'failed', creation })
    await world.until(() => store.getSession(sessionId) !== undefined)
    await phone.creations.putAwayNewSession(sessionId, status)
    store.applySessionPatch(COMPUTER, sessionId, { status })
    // Leaves time for anything that would list the task again; checking at once would prove
    // little.
    await world.pass(5_000)
    expect(store.getSession(sessionId)).toBeUndefined()
    // Who opens an archived task finds it there.
    expect(phone.find(status) !== undefined).toBe(status === 'archived')
  }
  phone.kill()
})
