/*
 * Checks that joined paths keep the separators of their computer and that references stay within
 * the folder.
 */
import { expect, test } from 'vitest'
import { joinRelPath, resolveBeside } from './remote-paths'

test('a path is written as its computer writes paths', () => {
  expect(joinRelPath('/home/ada', 'to-save/a.txt')).toBe('/home/ada/to-save/a.txt')
  expect(joinRelPath('/', 'etc')).toBe('/etc')
  expect(joinRelPath('C:\\', 'photos/a.png')).toBe('C:\\photos\\a.png')
  expect(joinRelPath('\\\\nas\\share', 'a/b')).toBe('\\\\nas\\share\\a\\b')
  // A backslash alone does not make a Windows path; without a drive or share at the start it is
  // part of the name.
  expect(joinRelPath('/odd\\name', 'a/b')).toBe('/odd\\name/a/b')
})

test('a reference may not lead out of the folder', () => {
  expect(resolveBeside('site/pages/index.html', '../pictures/leaf.png')).toBe('site/pictures/leaf.png')
  expect(resolveBeside('site/index.html', '../../secret')).toBeNull()
})
