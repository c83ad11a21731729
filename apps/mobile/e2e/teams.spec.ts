/*
 * Drives teams of agents through the app's own screens: a worker is created, visited, and sent
 * home; a team is chosen before its task exists; and a team grows to its limit across two
 * computers. The control makes single calls fail, stops a computer or adds workers directly, for
 * states that would be slow or impossible to reach by tapping. Each test signs in to its own page
 * and builds up its team step by step, so the order of the steps matters.
 */
import { composerInput } from './composer-input'
import { shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

// Goes through the life of one worker, with one failed attempt at ending the team before the one
// that succeeds.
test('a reviewer joins the task, reports, can be visited, and goes home', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  // Screens further back can hold the same toggle, so only the visible one is tapped.
  const openTeam = async () => {
    await page.getByTestId('session.controlsToggle').filter({ visible: true }).click()
    await page.getByTestId('session.menu.team').click({ timeout: 30_000 })
  }
  await openTeam()
  await page.getByTestId('collab.createWorkerRow').click()
  await page.getByTestId('collab.form.role.reviewer').click()
  // Choosing a role fills in a task for it. That has to have happened before the fill below, or
  // the suggestion could replace what the test writes.
  await expect(page.getByTestId('collab.form.task')).toHaveValue(/^Review what this task/)
  await page.getByTestId('collab.form.task').fill('Look around')
  await page.getByTestId('collab.form.create').click()

  // The id of the worker isn't known beforehand, so its row is found by prefix. This works while
  // the team has a single worker; with two, the checks would match more than one row and fail.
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
  const { computer, refuseNextCall } = world.control
  const { deviceId } = await computer("Ada's Workstation")
  // Only the next such call is refused. The first attempt to end the team therefore leaves the
  // worker listed, and the second, with the same taps, sends it home.
  await refuseNextCall(deviceId, 'tamber:brume:archive-worker')
  await openTeam()
  await page.getByTestId('collab.stopRow').click()
  // The same name can be on more than one button; the last one is the confirmation that came up on
  // top of the sheet.
  await page.getByRole('button', { name: 'End the Team' }).last().click()
  await expect(page.getByTestId('collab.teamError')).toContainText('Not everybody could be sent home.')
  await expect(worker).toBeVisible()
  await page.getByTestId('collab.stopRow').click()
  await page.getByRole('button', { name: 'End the Team' }).last().click()
  await expect(worker).toHaveCount(0)
})

// Here the team is chosen in the composer before the task is sent, so the task and its team can
// succeed or fail separately.
test('a task begins with its team, or says that the team did not start', async ({ page, world }) => {
  await signInByEmail(page, world)
  const { computer, refuseNextCall } = world.control
  const { deviceId } = await computer("Ada's Workstation")
  // Set before the task is made, so that the refusal meets the first attempt to start the team and
  // is used up by the time of the retry.
  await refuseNextCall(deviceId, 'tamber:brume:enable')
  await page.getByTestId('home.newChatButton').click()
  await composerInput(page).fill('Plan the spring beds')
  await page.getByTestId('composer.add').click()
  await page.getByTestId('newSession.team').click({ timeout: 30_000 })
  await page.getByTestId('collab.form.role.tester').click()
  await page.getByTestId('collab.form.create').click()
  // The form only notes the team for the new task; sending the message is what starts both.
  await expect(page.getByTestId('newSession.teamChip')).toBeVisible()
  await page.getByTestId('composer.send').click()

  const failure = page.getByTestId('collab.startFailure')
  await expect(failure).toContainText('The task runs, but its team didn’t start.')
  await failure.getByRole('button', { name: 'Try Again' }).click()
  await expect(failure).toBeHidden()
  await page.getByTestId('session.controlsToggle').filter({ visible: true }).click()
  await page.getByTestId('session.menu.team').click({ timeout: 30_000 })
  // The worker from the form must be there after the retry: the choice has survived the failed
  // start.
  await expect(page.getByTestId(/^collab\.worker\./)).toContainText('Tester')
})

// One worker is placed on the second computer through the form. The other seven are added through
// the control on the first one, where the lead runs.
test('a worker on another computer, and a team that grows until it is full', async ({ page, world }) => {
  const { computer, addWorkers, stopComputer, startComputer } = world.control
  const { deviceId: workstation } = await computer("Ada's Workstation")
  const { deviceId: studio } = await computer('Studio Mini')
  const openMenu = () => page.getByTestId('session.controlsToggle').filter({ visible: true }).click()
  const openTeam = async () => {
    await openMenu()
    await page.getByTestId('session.menu.team').click({ timeout: 30_000 })
  }
  const addAgent = async () => {
    await openTeam()
    await page.getByTestId('collab.createWorkerRow').click()
  }
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await addAgent()
  // A built-in role, as somebody writes it.
  await page.getByTestId('collab.form.ownRole').fill('TESTER')
  // Given explicitly, because the last step of this test expects exactly this text to be offered
  // again.
  await page.getByTestId('collab.form.task').fill('Count the pots')
  await page.getByTestId('collab.form.computer').click()
  await page.getByRole('menuitemcheckbox', { name: 'Studio Mini' }).click()
  await page.getByTestId('collab.form.folder').click()
  const folder = page.getByTestId('newSession.folderSheet.recent').first()
  // The row shows several lines, of which the first is the name. It is read before the tap, as the
  // sheet with the row closes afterwards.
  const name = (await folder.innerText()).split('\n')[0] ?? ''
  await folder.click()
  await expect(page.getByTestId('collab.form.folder')).toContainText(name)
  await page.getByTestId('collab.form.create').click()

  // Found by its computer, which tells it apart from workers on the workstation.
  const worker = page.getByTestId(/^collab\.worker\./).filter({ hasText: 'Studio Mini' })
  await expect(worker).toContainText('Tester')
  // The row has to stay in the list while its computer is away, and to recover without being
  // opened again.
  await stopComputer(studio)
  await expect(worker).toContainText('Not reachable')
  await startComputer(studio)
  await expect(worker).not.toContainText('Not reachable')

  // From there its menu leads back to the lead, on the first computer.
  const title = page.getByTestId('session.title').filter({ visible: true })
  // The title is looked up anew at each check, so the same locator serves for the worker and,
  // after the way back, for the lead.
  await worker.click()
  await expect(title).toHaveText('Worker · tester')
  await openMenu()
  await page.getByTestId('session.menu.teamLead').click({ timeout: 30_000 })
  await expect(title).toHaveText('Explain the watering rules')
  await openTeam()
  // One worker is there already, so four more make five: the warning shows, but adding stays
  // possible. Another three make eight, and the row is disabled.
  await addWorkers(workstation, 'Explain the watering rules', 4)
  await expect(page.getByText('More than 5 agents are hard to keep an eye on.')).toBeVisible()
  await expect(page.getByTestId('collab.createWorkerRow')).toBeEnabled()
  await addWorkers(workstation, 'Explain the watering rules', 3)
  await expect(page.getByText('The team is full with 8 agents.')).toBeVisible()
  await expect(page.getByTestId('collab.createWorkerRow')).toBeDisabled()

  // What the role did last is offered again, to whichever task and phone.
  await page.reload()
  await page.goto('/')
  await page.getByRole('button', { name: /^Add a reminder for the basil/ }).click()
  // This is another task without the earlier team, so the suggested text can only come from what
  // was remembered for the role.
  await addAgent()
  await page.getByTestId('collab.form.role.tester').click()
  await expect(page.getByTestId('collab.form.task')).toHaveValue('Count the pots')
})
