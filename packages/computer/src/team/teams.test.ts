/*
 * Runs teams through a test computer and its phone, with a fresh computer and a known lead task
 * for each test. Covered are a worker's life from its first task through its report to its
 * archiving, and the two refusals that keep a team's labels apart and its size bounded.
 */
import type { SessionRecord } from 'tamber-shared/records'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startComputer, type TestComputer } from '../testing/test-phone.ts'

let computer: TestComputer
let lead: SessionRecord
beforeEach(async () => {
  computer = startComputer()
  await computer.phone.open()
  const sessions = await computer.phone.invoke<SessionRecord[]>('local-db:sessions:list')
  lead = sessions.find(({ title }) => title === 'Add a reminder for the basil') as SessionRecord
  await computer.phone.invoke('device-link:subscribe', { topics: [`session:${lead.id}`] })
})
afterEach(() => computer.end())

/**
 * Whatever is given in more replaces the defaults before it.
 */
const create = (label: string, more = {}) =>
  computer.phone.invoke<{ workerSessionId: string }>('tamber:brume:create-worker', {
    ...{ leadSessionId: lead.id, role: 'tester', label, agent: 'codex', workerPermissionMode: 'auto', ...more },
  })
const team = () => computer.phone.invoke<{ id: string; label: string }[]>('tamber:brume:list-workers', lead.id)

test('a worker does its task and reports to its lead, until it is sent home', async () => {
  const { workerSessionId } = await create('tester', { initialTask: 'Look around' })
  // The report arrives as a message whose origin names the worker's session, which tells it from
  // other messages.
  await computer.phone.pushed(({ channel, payload }) => {
    const { message } = payload as { message?: { agentMeta?: { origin?: { senderSessionId?: string } } } }
    return channel === 'local-db:messages:created' && message?.agentMeta?.origin?.senderSessionId === workerSessionId
  })
  const [worker] = await team()
  expect(worker).toMatchObject({ sessionId: workerSessionId, label: 'tester' })
  expect(await computer.phone.invoke('tamber:brume:get-team-by-worker-session', workerSessionId)).toEqual({
    leadSessionId: lead.id,
  })
  // Archiving takes the worker's own id from the list, not the id of its session.
  await computer.phone.invoke('tamber:brume:archive-worker', lead.id, worker?.id)
  expect(await team()).toEqual([])
})

test('no two workers are called the same, and there are never more than the team can hold', async () => {
  for (let count = 1; count <= 8; count++) await create(`w${count}`)
  // The team is full by now, yet the label is what gets refused: it is checked before the size,
  // and W1 counts as w1.
  await expect(create('W1')).rejects.toMatchObject({ code: 'DUPLICATE_LABEL' })
  // A free label gets past the first check and meets the limit, since eight workers exist.
  await expect(create('w9')).rejects.toMatchObject({ code: 'WORKER_LIMIT_HARD_EXCEEDED' })
})
