import type { Page } from '@playwright/test'

/** From home to the form for a new teammate on one of the computers. */
export async function openNewCompanion(page: Page, computer = "Ada's Workstation"): Promise<void> {
  await page.getByTestId('home.teammatesStrip.all').click()
  await page.getByRole('button', { name: 'New teammate' }).click()
  await page.getByRole('menuitem', { name: computer }).click()
}

export async function openCompanionImport(page: Page): Promise<void> {
  await openNewCompanion(page)
  await page.getByTestId('companion.create.import').click()
}
