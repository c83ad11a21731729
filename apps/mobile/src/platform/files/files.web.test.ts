/*
 * Checks that simultaneous requests for one picture get a working address, and that writing the
 * file revokes it. The record store is replaced by a stub that answers any path with the same
 * picture.
 */
import { resolveObjectURL } from 'node:buffer'
import { expect, test, vi } from 'vitest'
import { addressOfFile, files } from './files.web'

vi.mock('../storage/indexed-db.web', () => ({
  openRecordStore: () => ({
    get: async () => ({ content: new Blob(['picture']), modifiedAt: 0 }),
    put: async () => {},
  }),
}))

test('a picture that two views ask for at once stays in both until it changes', async () => {
  const path = `file:///cache/${crypto.randomUUID()}.png`
  const [one, other] = await Promise.all([addressOfFile(path), addressOfFile(path)])
  expect(await Promise.all([one, other].map((url) => resolveObjectURL(url)?.text()))).toEqual(['picture', 'picture'])
  await files.writeText(path, 'new')
  // The address is revoked in a promise callback that `writeText` doesn't wait for.
  await vi.waitFor(() => expect(resolveObjectURL(one)).toBeUndefined())
})
