/*
 * Checks how shared files are turned into upload candidates: the name they go under, whether they
 * count as a picture or a plain file, and whether a conversion is attached. Each case puts one
 * file into a share and looks at what comes out as candidates and rejects.
 */
import { expect, test } from 'vitest'
import { selectIncomingShareUploadCandidates } from './shared-file-candidates'

const FOLDER = 'file:///cache/zephyn-share-00000000-0000-4000-8000-000000000001/'
const select = (name: string, shareType: string) =>
  selectIncomingShareUploadCandidates({ id: 's', files: [{ value: FOLDER + name, shareType, index: 0 }] })

test.each([
  ['fern%20leaf.png', 'image', 'fern leaf.png', 'image', false],
  ['photo.bmp', 'image', 'photo.bmp', 'image', true],
  ['1000042', 'image', '1000042', 'image', true],
  ['photo.heic', 'file', 'photo.heic', 'file', false],
  ['drawing.svg', 'image', 'drawing.svg', 'file', false],
  ['100%.md', 'file', '100%.md', 'file', false],
  ['..%5C..%5Cautostart.bat', 'file', 'autostart.bat', 'file', false],
])('%s, shared as %s', (given, shareType, name, kind, isConverted) => {
  const [candidate] = select(given, shareType).candidates
  expect(candidate).toMatchObject({ name, kind, incomingShareOrder: { batchId: 's', index: 0 } })
  // A candidate has resolve only if it must become a JPEG first: photo.bmp shared as an image has
  // one, photo.heic shared as a file goes up untouched.
  expect(candidate?.resolve !== undefined).toBe(isConverted)
})

test.each(['%2E%2E', 'folder%5C', '%20'])('%s is no name to go under', (given) => {
  const { candidates, rejected } = select(given, 'file')
  expect([candidates.length, rejected.length]).toEqual([0, 1])
})
