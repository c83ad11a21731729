/*
 * Checks how the chat history and its files behave when the disk fails, by making single file
 * operations reject. Opening a room must survive that, while cleaning up at sign-out must report
 * it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { files } from '@/platform/files/files'
import { createChatHistory } from './chat-history'
import { clearChatHistoryFiles, createChatHistoryFiles } from './history-files'

afterEach(async () => {
  vi.restoreAllMocks()
  await clearChatHistoryFiles()
})

const openFiles = () => createChatHistoryFiles('ada', 'global', () => true)
const broken = () => Promise.reject(new Error('EIO'))

test('a group opens though its copy can be neither read nor removed', async () => {
  await openFiles()('garden').write('room', '{}')
  vi.spyOn(files, 'readText').mockImplementation(broken)
  vi.spyOn(files, 'remove').mockImplementation(broken)
  const history = createChatHistory({
    // The snapshot alone has to carry the answer, as reading the old copy and removing it both
    // fail.
    api: async () => ({ room: { id: 'garden' }, members: [], messages: [], cursor: '1' }),
    ...{ current: () => true, newGeneration: () => 'first', files: openFiles() },
  })
  expect(await history.snapshot('garden')).toMatchObject({ room: { id: 'garden' } })
})

test('at sign-out one file that can’t be removed keeps no other, and is no success', async () => {
  for (const room of ['garden', 'kitchen']) await openFiles()(room).write('room', room)
  // Taken before the spy replaces it, so that the second removal really happens after the first
  // has failed.
  const { remove } = files
  const removed = vi.spyOn(files, 'remove').mockImplementationOnce(broken).mockImplementation(remove)
  await expect(clearChatHistoryFiles()).rejects.toThrow('EIO')
  expect(removed).toHaveBeenCalledTimes(2)
})
