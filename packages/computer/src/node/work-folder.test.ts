/*
 * Checks on a real file system that a WorkFolder keeps reads and writes inside its root, and that
 * an aborted command takes its background processes with it. Each test gets a fresh temporary
 * folder with the root "home" inside it, so that there is something real outside the root to reach
 * for.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { WorkFolder } from '../work-folder.ts'
import { nodeMachine } from './node-machine.ts'

let outside: string
let files: WorkFolder
beforeEach(() => {
  outside = mkdtempSync(join(tmpdir(), 'zephyn-folder-'))
  const root = join(outside, 'home')
  mkdirSync(join(root, 'project'), { recursive: true })
  // Its name begins like the root's, so comparing mere text prefixes would let it pass.
  mkdirSync(join(outside, 'home-of-others'))
  writeFileSync(join(outside, 'secret.txt'), 'secret')
  symlinkSync(outside, join(root, 'project', 'way-out'))
  // The target doesn't exist yet, so a write that followed the link would create a file outside.
  symlinkSync(join(outside, 'new.txt'), join(root, 'project', 'dangling'))
  files = new WorkFolder(root, nodeMachine)
})
afterEach(() => rmSync(outside, { recursive: true, force: true }))

test.each([
  '../secret.txt',
  '../home-of-others',
  'project/way-out/secret.txt',
  'project/way-out/not-there-yet/file.txt',
  'project/dangling',
  '/etc/passwd',
  '~/../secret.txt',
])('nothing outside the folder can be read or written: %s', async (path) => {
  await expect(files.read(path)).rejects.toMatchObject({ code: 'ACCESS_DENIED' })
  await expect(files.write(path, 'gone')).rejects.toMatchObject({ code: 'ACCESS_DENIED' })
})

test('a command ends with its turn, and so does all that it started', async () => {
  const abort = new AbortController()
  const marker = join(files.root, 'still-there')
  const run = files.run(`(sleep 0.4; touch ${marker}) & sleep 30`, files.root, abort.signal)
  // The abort comes at 100 ms and the marker would at 400 ms. The check runs at about 600 ms, when
  // a surviving child would have left its file.
  setTimeout(() => abort.abort(), 100)
  expect(await run).toMatchObject({ failed: true })
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(await files.files('~')).not.toContain('still-there')
})
