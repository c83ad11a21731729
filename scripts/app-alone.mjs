import { existsSync } from 'node:fs'
import { join } from 'node:path'

/** Nobody listens there. */
export const ORIGIN = 'http://localhost:1'

/**
 * Gives a browser the files of an app that needs nobody else. Whatever more it asks for is lost, and noted in the list
 * that this resolves to.
 */
export async function serveFromDisk(context, folder) {
  const stray = []
  await context.route('**/*', (route) => {
    const { origin, pathname } = new URL(route.request().url())
    const isPage = route.request().isNavigationRequest()
    const file = join(folder, isPage ? 'index.html' : decodeURIComponent(pathname))
    if (origin === ORIGIN && existsSync(file)) return route.fulfill({ path: file })
    stray.push(route.request().url())
    return route.abort()
  })
  return stray
}
