import { composerInput } from './composer-input'
import { shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('a reviewer joins the task, reports, can be visited, and goes home', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  const openTeam = async () => {
    await page.getByTestId('session.controlsToggle').filter({ visible: true }).click()
    await page.getByTestId('session.menu.team').click({ timeout: 30_000 })
  }
  await openTeam()
  await page.getByTestId('collab.createWorkerRow').click()
  await page.getByTestId('collab.form.role.reviewer').click()
  await expect(page.getByTestId('collab.form.task')).toHaveValue(/^Review what this task/)
  await page.getByTestId('collab.form.task').fill('Look around')
  await page.getByTestId('collab.form.create').click()

  const worker = page.getByTestId(/^collab\.worker\./)
  await expect(worker).toContainText('Reviewer')
  await expect(worker).toContainText('Done')
  await worker.click()
  await expect(page.getByTestId('session.title').filter({ visible: true })).toHaveText('Worker · reviewer')
  await expect(shownMessages(page).getByText('Look around')).toBeVisible()
  // One step back leads to the lead again, which has heard the report.
  await page.goBack()
  await expect(page.getByTestId('session.title').filter({ visible: true })).toHaveText('Explain the watering rules')

  // Whoever the computer keeps stays listed, with the reason.
  const { computers, refuseNextCall } = world.control
  const computer = (await computers()).find(({ name }) => name === "Ada's Workstation")
  await refuseNextCall(computer?.deviceId ?? '', 'tamber:brume:archive-worker')
  await openTeam()
  await page.getByTestId('collab.stopRow').click()
  await page.getByRole('button', { name: 'End the Team' }).last().click()
  await expect(page.getByTestId('collab.teamError')).toContainText('Not everybody could be sent home.')
  await expect(worker).toBeVisible()
  await page.getByTestId('collab.stopRow').click()
  await page.getByRole('button', { name: 'End the Team' }).last().click()
  await expect(worker).toHaveCount(0)
})

test('a task begins with its team, or says that the team did not start', async ({ page, world }) => {
  await signInByEmail(page, world)
  const { computers, refuseNextCall } = world.control
  const computer = (await computers()).find(({ name }) => name === "Ada's Workstation")
  await refuseNextCall(computer?.deviceId ?? '', 'tamber:brume:enable')
  await page.getByTestId('home.newChatButton').click()
  await composerInput(page).fill('Plan the spring beds')
  await page.getByTestId('composer.add').click()
  await page.getByTestId('newSession.team').click({ timeout: 30_000 })
  await page.getByTestId('collab.form.role.tester').click()
  await page.getByTestId('collab.form.create').click()
  await expect(page.getByTestId('newSession.teamChip')).toBeVisible()
  await page.getByTestId('composer.send').click()

  const failure = page.getByTestId('collab.startFailure')
  await expect(failure).toContainText('The task runs, but its team didn’t start.')
  await failure.getByRole('button', { name: 'Try Again' }).click()
  await expect(failure).toBeHidden()
  await page.getByTestId('session.controlsToggle').filter({ visible: true }).click()
  await page.getByTestId('session.menu.team').click({ timeout: 30_000 })
  await expect(page.getByTestId(/^collab\.worker\./)).toContainText('Tester')
})
