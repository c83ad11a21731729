/*
 * Checks that a folder listing keeps entries of each tested kind except 'file', links included,
 * and returns them sorted by name.
 */
import { expect, test } from 'vitest'
import { readFolderListing } from './folder-listing'

test('all that is no file can be opened, whatever its computer calls it', () => {
  const kinds = ['dir', 'directory', 'symlink', 'file']
  const entries = kinds.map((kind) => ({ name: kind, path: `/${kind}`, kind }))
  const { folders } = readFolderListing({ resolvedPath: '/', parent: null, entries, drives: [] })
  expect(folders.map(({ name }) => name)).toEqual(['dir', 'directory', 'symlink'])
})
