/*
 * Checks which address is asked for when a page wants one of its files.
 */
import { expect, test } from 'vitest'
import { createPreviewFiles, localPreviewAddress } from './preview-files'

// In the last row "100%" cannot be decoded, so it stays as it is, equals the page's entry and is
// asked for at the page's own address.
test.each([
  ['http://localhost:5173/', '@vite/client?t=1%202&to=a%2Fb', 'http://localhost:5173/@vite/client?t=1%202&to=a%2Fb'],
  ['http://127.0.0.1/a%20b/', 'a b/über.js', 'http://127.0.0.1/a%20b/%C3%BCber.js'],
  ['http://localhost/100%', '100%', 'http://localhost/100%'],
])('a page at %s has its file %s from %s', async (address, path, target) => {
  const asked: string[] = []
  const local = localPreviewAddress(address)
  const read = async (url: string) => {
    asked.push(url)
    return { base64: '', revision: '1', status: 200 }
  }
  await (local && createPreviewFiles(local, read)(path, new AbortController().signal))
  expect(asked).toEqual([target])
})
