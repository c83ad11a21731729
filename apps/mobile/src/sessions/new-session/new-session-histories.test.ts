/*
 * Plays one seeded history after another in a shared world and collects the seeds that end
 * wrongly, so one run reports them all.
 */
import { expect, test } from 'vitest'
import { createWorld } from '../outbox/testing/outbox-world'
import { beginTask, quickGit } from './testing/creation-history'

/** More of them, or one that failed: ZEPHYN_HISTORIES=10000, ZEPHYN_FIRST_HISTORY=137. */
const COUNT = Number(process.env.ZEPHYN_HISTORIES ?? 100)
/**
 * With a count of 1 and a first of 137, only seed 137 runs.
 */
const FIRST = Number(process.env.ZEPHYN_FIRST_HISTORY ?? 1)

test('whatever dies in between, a task begins once, with its first message, and leaves no worktree behind', async () => {
  const world = createWorld({ git: quickGit })
  const wrong: object[] = []
  for (let seed = FIRST; seed < FIRST + COUNT; seed++) {
    const { begun, wanted, isDeleted, orphans, left } = await beginTask(world, seed)
    // A deleted task may also never have begun, but even then not twice.
    const hasBegun = JSON.stringify(begun) === JSON.stringify([wanted]) || (isDeleted && begun.length === 0)
    const isRight = hasBegun && orphans.length === 0 && left.length === 0
    if (!isRight) wrong.push({ seed, begun, orphans, left })
  }
  await world.end()
  expect(wrong).toEqual([])
}, 3_600_000)
