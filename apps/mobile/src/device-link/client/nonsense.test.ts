/*
 * Puts a linked client through a spell of damaged frames from a modelled computer, once for each
 * seed, and demands a normal answer afterwards. Fake relay, model and client share one hand-driven
 * clock, so time moves only when the test advances it. The choices of what to damage come from the
 * seed, and a failure names that seed.
 */
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { chooser, damaged } from '@/lib/testing/damaged'
import { DeviceLinkClient } from './client'
import { FakeRelay, HOST_ID } from './testing/fake-relay'
import { LINK_OFFER } from './testing/linked-client'
import { ModelComputer } from './testing/model-computer'

/** A computer that says some things once wrongly and then right; afterwards it is asked something. */
async function askAfterNonsense(seed: number): Promise<unknown> {
  const choose = chooser(seed * 7_919)
  const clock = new ManualClock()
  const relay = new FakeRelay(clock)
  const client = new DeviceLinkClient(relay.options())
  let isConfused = false
  const computer = new ModelComputer(clock, 'host-stream', (envelope) => {
    // The damaged copy goes in at once and the intact one 5 ms later, so the client has to take
    // the right frame after having seen the wrong one.
    if (isConfused && choose(3) === 0) relay.deliver(damaged(envelope, choose) as DeviceLinkEnvelope)
    clock.setTimeout(() => relay.deliver(envelope), 5)
  })
  relay.onRouted = (envelope) => clock.setTimeout(() => computer.receive(envelope), 5)
  const ask = (mark: number) => client.invoke(HOST_ID, { channel: 'test', args: [{ mark }] }, 20_000)
  client.start()
  await clock.advance(10)
  const opening = client.openLink(HOST_ID, LINK_OFFER)
  await clock.advance(100)
  await opening

  isConfused = true
  // How these two end is left open: allSettled keeps a rejection from going unhandled while the
  // clock runs on.
  const asked = Promise.allSettled([ask(1), ask(2)])
  for (let mark = 0; mark < 6; mark++) {
    computer.push(mark)
    await clock.advance(300)
  }
  isConfused = false
  await clock.advance(2_000)
  // The catch turns a rejection into the outcome, so it shows up as a mismatch under its seed. The
  // 25,000 ms that follow are more than the 20,000 handed to invoke.
  const outcome = ask(3).catch((error) => error)
  await clock.advance(25_000)
  client.stop()
  computer.kill()
  await asked
  return outcome
}

test('whatever nonsense a computer says in between, it can be asked again', async () => {
  for (let seed = 1; seed <= 2_000; seed++)
    expect(await askAfterNonsense(seed), `seed ${seed}`).toEqual({ ok: true, result: 3 })
})
