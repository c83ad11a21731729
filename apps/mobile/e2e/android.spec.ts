import { Phone } from './phone/phone'
import { readProgram } from './phone/program/read-program'
import { expect, test } from './world'

test('the program for Android goes the first road too', async ({ browser, world }, info) => {
  test.setTimeout(300_000)
  const program = await readProgram()
  const start = () => new Phone(program, browser, world.origin, info.outputPath('phone'))
  const phone = start()
  await phone.tap('login.usePassword')
  await phone.fill('login.usernameInput', 'ada@example.com')
  await phone.tap('login.submitButton')
  await phone.fill('login.passwordInput', 'sandbox')
  await phone.tap('login.consentRadio')
  await phone.tap('login.submitButton')

  await phone.tap(/^Explain the watering rules/)
  await phone.see('How does the diary decide that a plant is thirsty?')
  const editor = await phone.page('composer.input')
  await editor.getByRole('textbox').click()
  await editor.keyboard.type('Please run the tests')
  await phone.tap('composer.send')
  await phone.tap(/^Allow once/)
  await phone.see('All tests pass.')
  phone.pressBack()
  await phone.see('home.pinnedRow')
  expect(phone.problems).toEqual([])
  await phone.end()

  // The system has ended the app, and there is no network when it is opened again.
  await world.control.takeRelayAway(600_000)
  const again = start()
  await again.tap(/^Explain the watering rules/)
  await again.see('Please run the tests')
  expect(again.problems).toEqual([])
  await again.end()
})
