import type { Page } from '@playwright/test'

/** The text that is being written: it stands in a page of its own. */
export const composerInput = (page: Page) =>
  page.getByTestId('composer.input').filter({ visible: true }).locator('iframe').contentFrame().getByRole('textbox')
