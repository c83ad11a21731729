/*
 * Lives through one seeded history after another in a single shared world, seeds 1 to 200 by
 * default, and checks after each what was sent against what was said.
 */
import { expect, test } from 'vitest'
import { liveThrough } from './testing/outbox-history'
import { createWorld } from './testing/outbox-world'

/** More of them, or one that failed: ZEPHYN_HISTORIES=10000, ZEPHYN_FIRST_HISTORY=137. */
const COUNT = Number(process.env.ZEPHYN_HISTORIES ?? 200)
const FIRST = Number(process.env.ZEPHYN_FIRST_HISTORY ?? 1)

test('whatever happens on the way, each accepted input stands in the history of its task once, in order', async () => {
  const world = createWorld()
  const wrong: object[] = []
  for (let seed = FIRST; seed < FIRST + COUNT; seed++) {
    const outcome = await liveThrough(world, seed)
    const { sent, withdrawn, isRearranged, said, left } = outcome
    // A withdrawn message may or may not have been said, so it is left out of the comparison. A
    // cancelled one must not have been said at all.
    const kept = said.filter((clientId) => !withdrawn.includes(clientId))
    const inOrder = (clientIds: string[]) => (isRearranged ? [...clientIds].sort() : clientIds).join()
    const isRight =
      left.length === 0 &&
      new Set(said).size === said.length &&
      inOrder(kept) === inOrder(sent) &&
      !said.some((clientId) => world.cancelled.has(clientId))
    // Collected instead of failing at once, so one run names each bad seed.
    if (!isRight) wrong.push({ seed, ...outcome })
  }
  await world.end()
  expect(wrong).toEqual([])
}, 3_600_000)
