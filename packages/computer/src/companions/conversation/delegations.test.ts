/*
 * Plays a handover from Fern to Moss on a test computer and checks what a phone sees of it.
 * `handOver` opens the phone, subscribes, sends the request and gives back readers that ask the
 * computer anew at each call. One test lets the work finish, the other restarts the computer in
 * the middle of it.
 */
import type { MessageRow } from 'tamber-shared/records'
import { afterEach, expect, test } from 'vitest'
import { startComputer, type TestComputer } from '../../testing/test-phone.ts'

/**
 * `handOver` sets it, so each test has to call that first; otherwise there is nothing new to end
 * afterwards.
 */
let computer: TestComputer
afterEach(() => computer.end())

/** Asks Fern to hand something to Moss. */
async function handOver(agentPace: number) {
  computer = startComputer({ agentPace })
  const { phone } = computer
  await phone.open()
  const { canonicalSessionId: id } = await phone.invoke<{ canonicalSessionId: string }>('local-db:bots:get', 'fern')
  const follow = () => phone.invoke('device-link:subscribe', { topics: ['sessions', `session:${id}`] })
  await follow()
  const input = { clientId: 'c', text: 'Hand the sowing list to Moss' }
  await phone.invoke('tamber:input:enqueue', id, input, { sendAtMs: 1 })
  // Rows come newest first and are turned round. Those without `botCollaboration` drop out, among
  // them the closing words of a report, which is why the first test expects just two roles.
  const metas = async () =>
    (await phone.invoke<MessageRow[]>('local-db:messages:list', id, { limit: 30 }))
      .reverse()
      .flatMap(({ agentMeta }) => (agentMeta?.botCollaboration as { role: string; result?: object }) ?? [])
  const delegations = async () =>
    (await phone.invoke<{ delegations: object[] }>('tamber:bot-delegations:list', id)).delegations
  return { phone, metas, delegations }
}

test('a companion hands work on, and its end comes back with the file; what was private is found nowhere', async () => {
  const { phone, metas, delegations } = await handOver(0)
  // This push is the last step of a report, so the rows and the stored record are complete by
  // then.
  await phone.pushed(({ channel }) => channel === 'tamber:bot-delegation:changed')
  expect((await metas()).map(({ role }) => role)).toEqual(['delegation-request', 'delegation-result'])
  const artifacts = [{ path: 'sowing-list.md', status: 'added' }]
  expect(await delegations()).toMatchObject([{ requestingBotId: 'fern', status: 'completed', artifacts }])
  const found = await phone.invoke<{ results: object[] }>('local-db:sessions:search', { query: 'vain' })
  expect(found.results).toEqual([])
})

test('work that a restart cut off is reported as failed', async () => {
  // The pace must leave the work unfinished at the restart, or it would end as 'completed'.
  const { phone, metas, delegations } = await handOver(20)
  // The delegation is stored before its request row is written, so once that row is pushed there
  // is something for the restart to cut off.
  await phone.pushed(({ payload }) => JSON.stringify(payload).includes('delegation-request'))
  await computer.restart()
  await phone.open()
  expect((await metas()).at(-1)).toMatchObject({ role: 'delegation-result', result: { status: 'failed' } })
  expect(await delegations()).toMatchObject([{ status: 'failed', artifacts: [] }])
})
