import type { ScriptUpdates } from './script-updates-types'

/** The names of a page's scripts change with what is in them. */
const scriptsOf = (page: Document) =>
  Array.from(page.querySelectorAll('script[src]'), (script) => script.getAttribute('src')).join(' ')
const started = scriptsOf(document)

async function newestPage(): Promise<string> {
  const response = await fetch('/', { cache: 'no-store' })
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  return scriptsOf(new DOMParser().parseFromString(await response.text(), 'text/html'))
}

/** A page is new once the server delivers another one: it only has to be loaded again. */
export const scriptUpdates: ScriptUpdates = {
  isEnabled: true,
  running: {
    // The first script hardly ever changes, the last one always does.
    updateId: /.*-([0-9a-f]{8,})\.js/.exec(started)?.[1] ?? null,
    createdAt: null,
    channel: null,
    runtimeVersion: null,
    isEmbeddedLaunch: false,
    isEmergencyLaunch: false,
    emergencyLaunchReason: null,
  },
  checkForUpdateAsync: async () => ({ isAvailable: (await newestPage()) !== started }),
  fetchUpdateAsync: async () => ({ isNew: true }),
  reloadAsync: async () => window.location.reload(),
  setRequestHeaders() {},
}
