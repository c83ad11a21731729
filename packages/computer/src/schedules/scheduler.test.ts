/*
 * Checks when cron expressions fire next, in UTC and in another zone, and then follows one
 * automation on a test computer from its creation to its finished run.
 */
import { afterEach, expect, test } from 'vitest'
import { startComputer, type TestComputer } from '../testing/test-phone.ts'
import { nextFiring } from './cron.ts'

const at = (text: string) => Date.parse(text)

test.each([
  ['*/15 * * * *', '2026-03-01T10:15:00Z', '2026-03-01T10:30:00Z'],
  ['0 7 * * 1-5', '2026-03-06T08:00:00Z', '2026-03-09T07:00:00Z'],
  ['30 9 1 1 *', '2026-03-01T10:00:00Z', '2027-01-01T09:30:00Z'],
])('%s after %s fires at %s', (expression, now, next) => {
  // The second row starts on a Friday after seven, so Monday to Friday leads over the weekend to
  // the 9th.
  expect(nextFiring(expression, at(now), 'UTC')).toBe(at(next))
})

test('the hour is that of the zone, and nonsense never fires', () => {
  // Shanghai is eight hours ahead of UTC, so its seven o'clock on the 2nd is 23:00 on the 1st.
  expect(nextFiring('0 7 * * *', at('2026-01-01T00:00:00Z'), 'Asia/Shanghai')).toBe(at('2026-01-01T23:00:00Z'))
  for (const nonsense of ['', '61 * * * *', '* * * *', 'soon']) expect(nextFiring(nonsense, 0, 'UTC')).toBeNull()
})

let computer: TestComputer | undefined
afterEach(() => computer?.end())

test('an automation begins a task of its own, and says how it went', async () => {
  computer = startComputer()
  const { phone, host } = computer
  await phone.open()
  await phone.invoke('device-link:subscribe', { topics: ['sessions'] })
  const created = await phone.invoke<{ id: string }>('tamber:schedule:create', {
    ...{ name: 'Noon', prompt: 'What is thirsty?', cronExpr: '0 12 * * *', timezone: 'UTC' },
  })
  // Fired by hand, as the test can't wait for noon.
  host.runAutomation?.(created.id)
  await phone.pushed(({ channel, payload }) => channel === 'tamber:schedule:event' && payload.type === 'completed')
  const [run] = await phone.invoke<object[]>('tamber:schedule:list-runs', created.id, 5)
  expect(run).toMatchObject({ status: 'success', sessionId: expect.any(String) })
})
