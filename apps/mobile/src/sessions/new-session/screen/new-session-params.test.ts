/*
 * Checks that route parameters are read as their first value, that empty and unknown ones fall
 * away, and that offered suggestions stay.
 */
import { expect, test } from 'vitest'
import { readNewSessionParams } from './new-session-params'

test('a link names what to begin with once, and only tasks that are offered', () => {
  const read = readNewSessionParams({ draft: ['Water', 'twice'], suggestion: 'x', workingDir: '', deviceId: 'desk' })
  expect(read).toEqual({ draft: 'Water', deviceId: 'desk' })
  expect(readNewSessionParams({ suggestion: 'downloads' })).toEqual({ suggestion: 'downloads' })
})
