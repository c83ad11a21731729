/*
 * Runs proposals through both steps, from what a plugin sends to the draft or the key of an error
 * text.
 */
import { expect, test } from 'vitest'
import { proposedSchedule, scheduleToSend } from './schedule-values'

/**
 * The changes are laid over the proposed values, as edits by the user would be.
 */
const send = (proposal: object, changes: object = {}) =>
  scheduleToSend({
    ...proposedSchedule({ name: 'Read', prompt: 'Read the meter', workingDir: '/home', ...proposal }),
    ...changes,
  })

// "25:00" is no time of day, so the proposal falls back to 09:00.
test.each([
  [{ time: '07:05' }, '5 7 * * *'],
  [{ cadence: 'weekdays', time: '25:00' }, '0 9 * * 1-5'],
])('a time of day becomes the line that computers read: %j', (proposal, cronExpr) =>
  expect(send(proposal)).toMatchObject({ cronExpr, intervalMinutes: '' }),
)

test('what the user has emptied is not sent', () => {
  expect(send({ intervalMinutes: 30 })).toMatchObject({ intervalMinutes: '30' })
  expect(send({ cadence: 'interval' })).toBe('plugins.automationInvalid')
  expect(send({}, { time: '7' })).toBe('plugins.automationTimeInvalid')
  expect(send({ prompt: '' })).toBe('plugins.automationInvalid')
})
