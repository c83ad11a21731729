import type { BrowserContext } from '@playwright/test'

/** Requests to these addresses wait until the returned function lets them go. */
export async function holdRequests(context: BrowserContext, addresses: string): Promise<() => void> {
  let letGo = () => {}
  const isHeld = new Promise<void>((resolve) => {
    letGo = resolve
  })
  await context.route(addresses, (route) => isHeld.then(() => route.continue()))
  return letGo
}
