import type { Page } from '@playwright/test'

/* What a page does while somebody looks at it. */

interface Fiber {
  flags: number
  type: unknown
  memoizedProps: { testID?: string } | null
  alternate: Fiber | null
  child: Fiber | null
  sibling: Fiber | null
}

/** Before the page opens. React tells its developer tools of every commit: counted are the controls that were drawn again, by their names. */
export const countDraws = (page: Page) =>
  page.addInitScript(() => {
    const PERFORMED_WORK = 1
    const draws = { isCounting: false, byName: {} as Record<string, number> }
    const visit = (first: Fiber | null) => {
      for (let fiber = first; fiber; fiber = fiber.sibling) {
        const name = fiber.memoizedProps?.testID
        const isDrawn = typeof fiber.type !== 'string' && fiber.alternate && fiber.flags & PERFORMED_WORK
        if (name && isDrawn) draws.byName[name] = (draws.byName[name] ?? 0) + 1
        if (fiber.child !== fiber.alternate?.child) visit(fiber.child)
      }
    }
    const tools = {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberRoot: (_: number, root: { current: Fiber }) => void (draws.isCounting && visit(root.current)),
      onCommitFiberUnmount() {},
      onPostCommitFiberRoot() {},
    }
    Object.assign(window, { draws, __REACT_DEVTOOLS_GLOBAL_HOOK__: tools })
  })

interface Draws {
  isCounting: boolean
  byName: Record<string, number>
}

/** Ends with how often each named control was drawn again since. */
export async function drawsSince(page: Page): Promise<() => Promise<Record<string, number>>> {
  await page.evaluate(() => {
    Object.assign((window as unknown as { draws: Draws }).draws, { isCounting: true, byName: {} })
  })
  return () => page.evaluate(() => (window as unknown as { draws: Draws }).draws.byName)
}

/** Ends with the milliseconds that the page has been busy since. */
export async function measureWork(page: Page): Promise<() => Promise<number>> {
  const devTools = await page.context().newCDPSession(page)
  await devTools.send('Performance.enable')
  const read = async () => {
    const { metrics } = await devTools.send('Performance.getMetrics')
    return 1_000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0)
  }
  const start = await read()
  return async () => (await read()) - start
}
