/*
 * Drives the model sheet of a running session and checks that its list follows the outside world
 * while it stays open. Everything goes through one page and the test world: the world publishes a
 * model, damages the catalogue or starts a model server, and the page has to show the outcome
 * without a reload. The second test sends a photo to one model, reads the refusal and repeats the
 * same message with another model.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { send, shownMessages } from './conversation'
import { pickPhotos } from './photos'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

const sheet = (page: Page) => page.getByTestId('session.modelSheet')
/**
 * The comma and space after the name end the match, so "GPT-7" does not also find a longer name
 * that begins with it. The name goes into the pattern unescaped, so a name with regex characters
 * would match differently.
 */
const model = (page: Page, name: string) => sheet(page).getByRole('button', { name: new RegExp(`^${name}, `) })

async function openModels(page: Page): Promise<void> {
  await composerInput(page).click()
  await page.getByTestId('session.modelPill').filter({ visible: true }).click()
  await expect(sheet(page)).toBeVisible()
}

test('new models come by themselves: out of a new catalogue, and from a server whose address is written down', async ({
  page,
  world,
}) => {
  const { control } = world
  const [desk] = await control.computers()
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await openModels(page)
  await expect(model(page, 'Sonnet 5')).toHaveAttribute('aria-selected', 'true')

  await control.publishModel({ id: 'gpt-7', name: 'GPT-7' })
  await expect(model(page, 'GPT-7')).toBeVisible()
  await expect(model(page, 'Sonnet 5')).toHaveAttribute('aria-selected', 'true')

  // GPT-7 was seen before the catalogue is damaged and is looked for again afterwards, which shows
  // that a bad catalogue does not take known models away.
  await control.troubleCatalog('damaged')
  const address = await control.startModelServer([{ id: 'moss-3', contextWindow: 65_536 }])
  const file = join(desk?.workFolder ?? '', '.zephyn', 'providers.json')
  await writeFile(file, JSON.stringify({ providers: [{ name: 'Under the desk', address }] }))
  await expect(model(page, 'moss-3')).toBeVisible()
  await expect(model(page, 'GPT-7')).toBeVisible()
  await control.stopModelServer()
  await model(page, 'Haiku 5').click()
  await expect(sheet(page)).toHaveCount(0)
})

test('a photo for a model that can’t see: a sentence says so, and another model takes it', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await openModels(page)
  await model(page, 'DeepSeek V5').click()
  await expect(sheet(page)).toHaveCount(0)
  await composerInput(page).click()
  await pickPhotos(page, 1)
  await expect(page.getByTestId('session.attachmentPendingThumb')).toHaveCount(0)
  await send(page, 'What is this?')
  await expect(page.getByText('This model can’t look at pictures.').first()).toBeVisible()
  await openModels(page)
  await model(page, 'Sonnet 5').click()
  await expect(sheet(page)).toHaveCount(0)
  // The message is not written anew: the photo sent to the first model has to reach the second one
  // by this repeat.
  await page.getByText('Send again', { exact: true }).click()
  await expect(shownMessages(page)).toContainText('photo-1.jpg: a picture')
})
