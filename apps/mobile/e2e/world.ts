import { test as base } from '@playwright/test'
import { startWorld, type World } from './start-world'

export type { World }

/** Every scenario has a sandbox of its own, with the tasks of a first day. */
export const test = base.extend<{ world: World }>({
  world: async ({ browserName: _ }, use) => {
    const world = await startWorld()
    await use(world)
    await world.end()
  },
  baseURL: async ({ world }, use) => use(world.origin),
})
export { expect } from '@playwright/test'
