import { test as base } from '@playwright/test'
import { slowDown } from './slow-phone'
import { startWorld, type World } from './start-world'

export type { World }

/** Every scenario has a sandbox of its own, with the tasks of a first day. */
export const test = base.extend<{ world: World; agentPace: string }>({
  /** 1 is the speed of a person, for what has to be seen while it goes on. */
  agentPace: ['0.3', { option: true }],
  world: async ({ agentPace }, use) => {
    const world = await startWorld({ SANDBOX_AGENT_PACE: agentPace })
    await use(world)
    await world.end()
  },
  baseURL: async ({ world }, use) => use(world.origin),
  /** ZEPHYN_SLOWER=5 shows what a scenario meets on a machine with so much less power. */
  page: async ({ page }, use) => {
    if (process.env.ZEPHYN_SLOWER) await slowDown(page, Number(process.env.ZEPHYN_SLOWER))
    await use(page)
  },
})
export { expect } from '@playwright/test'
