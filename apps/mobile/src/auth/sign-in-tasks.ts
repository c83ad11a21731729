import { setOxbowUser } from './oxbow'
import type { AuthSessionPorts, EstablishedSession } from './session/session-core'

/** What starts with every new session; nobody waits for it. A feature that needs a signed-in token adds its line here. */
const tasks: ((session: EstablishedSession) => Promise<unknown>)[] = [({ user }) => setOxbowUser(user.id)]

export function afterSignIn(session: EstablishedSession): void {
  for (const task of tasks) task(session).catch(() => undefined)
}

/** Last requests in the name of an account whose session ends, such as those that end its notifications. */
const releases: ((ending: Parameters<AuthSessionPorts['releaseAccount']>[0]) => Promise<unknown>)[] = []

export async function releaseAccount(ending: Parameters<AuthSessionPorts['releaseAccount']>[0]): Promise<void> {
  await Promise.allSettled(releases.map((release) => release(ending)))
}
