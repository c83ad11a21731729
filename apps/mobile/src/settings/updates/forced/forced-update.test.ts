/*
 * Runs the rechecker against the store of the held block, with a clock moved by hand and an answer
 * supplied by the test. The store lives at module level, so it is cleared before each test.
 */
import { beforeEach, expect, test } from 'vitest'
import { clearForcedUpdate, enterForcedUpdate, getForcedUpdateRevision, getForcedUpdateTarget } from './forced-update'
import { createForcedUpdateRechecker } from './forced-update-recheck'

const release = { version: '2.0.0', runtimeVersion: 'r1', installUrl: 'https://u.example/a.apk', itmsUrl: '' }
beforeEach(() => clearForcedUpdate())

function recheck(latest: unknown, meanwhile = () => {}) {
  let now = 0
  const rechecker = createForcedUpdateRechecker({
    async fetchLatest() {
      // Runs after the revision was read and before the answer arrives, the gap in which a block
      // can change.
      meanwhile()
      return latest
    },
    getCurrentRuntimeVersion: () => 'r1',
    getCurrentVersion: () => '1.0.0',
    onCleared: clearForcedUpdate,
    onStillForced: enterForcedUpdate,
    now: () => now,
    getRevision: getForcedUpdateRevision,
    getHeldTarget: getForcedUpdateTarget,
  })
  // At 0 ms the interval has not passed and nothing is fetched; at 30000 it has.
  expect(rechecker.handleTick()).toBeNull()
  now = 30_000
  return rechecker.handleTick()
}

test.each([
  ['no release', null, 'cleared', undefined],
  ['one that forces nobody', { ...release, minVersion: '1.0.0' }, 'cleared', undefined],
  ['a newer one that forces', { ...release, version: '2.1.0', minVersion: '2.0.0' }, 'still-forced', '2.1.0'],
  ['an older one', { ...release, version: '1.9.0' }, 'error', '2.0.0'],
  ['nonsense', { version: 7 }, 'error', '2.0.0'],
])('the block meets %s', async (_what, latest, answer, held) => {
  enterForcedUpdate(release)
  expect(await recheck(latest)).toBe(answer)
  expect(getForcedUpdateTarget()?.version).toBe(held)
})

test('a late answer lifts no newer block', async () => {
  enterForcedUpdate(release)
  // Entering the same target without a revision still raises the revision, so the null answer
  // comes too late.
  await recheck(null, () => enterForcedUpdate(release))
  expect(getForcedUpdateTarget()).toBe(release)
})
