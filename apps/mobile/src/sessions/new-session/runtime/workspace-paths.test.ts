/*
 * Pairs of spellings for one comparison: case is ignored for Windows paths only, and the root is
 * not the empty path.
 */
import { expect, it } from 'vitest'
import { workspacePathsEqual } from './workspace-paths'

it.each([
  ['C:\\Users\\Me\\', 'c:/users/me', true],
  ['C:\\', 'c:/', true],
  ['\\\\nas\\Plans', '//nas/plans/', true],
  [' /home/me/ ', '/home/me', true],
  ['~/', '~', true],
  ['/', '', false],
  ['/srv/App', '/srv/app', false],
])('knows whether %s and %s are one folder', (a, b, areSame) => {
  expect(workspacePathsEqual(a, b)).toBe(areSame)
})
