/*
 * Checks that pictures are written into their own folder, thinned out and finally cleared.
 */
import { expect, test } from 'vitest'
import { files } from '@/platform/files/files'
import {
  cleanupConversationSharePngTemps,
  clearConversationSharePngs,
  writeConversationSharePngTemp,
} from './png-files'

test('the newest pictures stay for the apps that took them, and go with their account', async () => {
  const folder = `${files.cacheDirectory}conversation-share/`
  for (let at = 0; at < 5; at++) expect(await writeConversationSharePngTemp(btoa(`picture ${at}`))).toContain(folder)
  expect(await writeConversationSharePngTemp('')).toBeNull()
  await cleanupConversationSharePngTemps()
  // Of the five written, cleaning up removes the two oldest.
  expect(await files.list(folder)).toHaveLength(3)
  await clearConversationSharePngs()
  // Clearing takes the whole folder, not just the files in it.
  expect(await files.list(folder)).toEqual([])
})
