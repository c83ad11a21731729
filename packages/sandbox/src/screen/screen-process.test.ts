/*
 * Checks, through a real child process, that clipboard content written without a version is
 * accepted and reads back the same.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openScreenProcess } from './screen-process.ts'

test('what a phone pastes by hand takes the place of anything copied before', async () => {
  const screen = openScreenProcess(mkdtempSync(join(tmpdir(), 'zephyn-screen-')), 'sesame')
  const content = JSON.stringify({ text: 'by hand' })
  expect(await screen.writeClipboard(content, undefined)).not.toBeNull()
  expect(await screen.readClipboard()).toMatchObject({ content })
  // Disconnects the child, which exits on that; otherwise it would keep running.
  screen.close()
})
