import { test as base } from '@playwright/test'
import { ORIGIN, serveFromDisk } from '../../../scripts/app-alone.mjs'
import { buildAppAlone } from '../../../scripts/web-app.mjs'

/** A task of the computer that runs in the app itself. */
export const taskOf = (id: string) => `/sessions/${id}?deviceId=zephyn-visual-mock-mac`

export const groupOf = (id: string) => `/companions/groups/${id}?deviceId=zephyn-visual-mock-mac&deviceName=Showcase`

/** The app that carries its own world. */
export const test = base.extend<{ strayRequests: string[] }, { folder: string }>({
  baseURL: ORIGIN,
  serviceWorkers: 'block',
  folder: [
    // biome-ignore lint/correctness/noEmptyPattern: Playwright reads from the pattern what a fixture needs
    async ({}, use) => use(process.env.ZEPHYN_WEB_ALONE || (await buildAppAlone())),
    { scope: 'worker', timeout: 300_000 },
  ],
  strayRequests: async ({ context, folder }, use) => use(await serveFromDisk(context, folder)),
  page: async ({ page, strayRequests: _ }, use) => use(page),
})
export { expect } from '@playwright/test'
