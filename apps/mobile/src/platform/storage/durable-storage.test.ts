/*
 * Checks that stored values survive a kill in the middle of writing. One app process rewrites a
 * key-value entry, a secure entry and a file in endless rounds until it is killed; a second one
 * with the same state folder reads them back, then removes the draft and the file.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startAppProcess } from '../testing/app-process'

let stateDir = ''
beforeEach(() => {
  stateDir = mkdtempSync(join(tmpdir(), 'zephyn-state-'))
})
afterEach(() => rmSync(stateDir, { recursive: true, force: true }))

const IMPORTS = `
  import { keyValueStore } from '@/platform/storage/key-value-store'
  import { secureStore } from '@/platform/storage/secure-store'
  import { files } from '@/platform/files/files'
  const file = files.documentDirectory + 'notes/draft.json'
`

test('a process killed while it writes leaves whole values, the last finished one or a later one', async () => {
  const writer = startAppProcess(
    `${IMPORTS}
    for (let round = 1; ; round++) {
      const text = JSON.stringify({ round, padding: 'x'.repeat(200_000) })
      await keyValueStore.setItem('draft/ü', text)
      await secureStore.setItem('token', text)
      await files.replaceText(file, text)
      console.log(round)
    }`,
    stateDir,
  )
  await writer.printed(20)
  await writer.kill()
  // A round is printed only after its three writes, so each place must hold at least that round:
  // if 23 was the last one printed, 23 or 24 may be found, but not 22.
  const finishedRound = Number(writer.lines.at(-1))

  const reader = startAppProcess(
    `${IMPORTS}
    const texts = [await keyValueStore.getItem('draft/ü'), await secureStore.getItem('token'), await files.readText(file)]
    console.log(JSON.stringify({ keys: await keyValueStore.getAllKeys(), rounds: texts.map((text) => JSON.parse(text).round) }))
    await keyValueStore.multiRemove(['draft/ü'])
    await files.remove(files.documentDirectory + 'notes')
    console.log(JSON.stringify([await keyValueStore.getItem('draft/ü'), await files.info(file)]))`,
    stateDir,
  )
  const [found, afterRemoval] = (await reader.finished()).map((line) => JSON.parse(line))
  // The slash and the umlaut must come back as written, and nothing left by an unfinished write
  // may show up as a key.
  expect(found.keys).toEqual(['draft/ü'])
  // A text cut short would already have failed in the reader's `JSON.parse`, so a round that
  // arrives here also stands for a whole value.
  for (const round of found.rounds) expect(round).toBeGreaterThanOrEqual(finishedRound)
  expect(afterRemoval).toEqual([null, null])
})
