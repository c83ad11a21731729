/*
 * Checks which files are offered beside an opened one, and in what order, by comparing names
 * alone.
 */
import { expect, test } from 'vitest'
import type { FolderEntry } from '../browser/folder-entries'
import { previewSiblings } from './preview-siblings'

const entry = (name: string, type: FolderEntry['type'] = 'file'): FolderEntry => ({
  ...{ type, name, relPath: `docs/${name}`, size: 1, mtimeMs: 0 },
})
const names = (...parameters: Parameters<typeof previewSiblings>) =>
  previewSiblings(...parameters).map(({ name }) => name)

test('beside a file lie the other files of its folder, without pictures', () => {
  const entries = [entry('b10.md'), entry('b9.md'), entry('leaf.png'), entry('more', 'directory')]
  // Numbers in names count as numbers: plain text order would put b10 before b9.
  expect(names(entries, 'name', 'docs/b9.md')).toEqual(['b9.md', 'b10.md'])
  // A picture is left out unless it is itself the one opened.
  expect(names(entries, 'name', 'docs/leaf.png')).toEqual(['b9.md', 'b10.md', 'leaf.png'])
})

test('the file in front stays when the one that was opened is deleted; one that is not listed stands alone', () => {
  // The opened file is gone, but finding `current` in the list is enough to keep the siblings.
  expect(names([entry('a.md'), entry('b.md')], 'name', 'docs/gone.md', 'docs/b.md')).toEqual(['a.md', 'b.md'])
  expect(names([entry('a.md')], 'name', 'docs/.hidden')).toEqual(['.hidden'])
})
