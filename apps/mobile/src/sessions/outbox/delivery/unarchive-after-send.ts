import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { createSerialQueue } from '@/lib/serial-queue'
import { patchSession } from '../../session-actions/patch-session'
import type { RemoteSession } from '../../store/remote-session'
import { remoteSessionStore as store } from '../../store/remote-session-store'

const chains = new Map<string, { run: ReturnType<typeof createSerialQueue>; users: number }>()

/** Conversations of bots and teams come and go with those, not with what is written in them. */
const isHostManagedSession = ({ source }: RemoteSession): boolean => source === 'bot' || source === 'bot-group'

/** Who writes in an archived session takes it up again. Never fails: the input itself is on its way already. */
export async function unarchiveSessionAfterSend(
  sessionId: string,
  deviceId: string,
  invoke: DeviceInvoke,
  readSession?: () => Promise<RemoteSession | null>,
): Promise<void> {
  const chain = chains.get(sessionId) ?? { run: createSerialQueue(), users: 0 }
  chains.set(sessionId, chain)
  chain.users += 1
  try {
    await chain.run(async () => {
      const session = store.getSession(sessionId) ?? (await readSession?.())
      if (session?.status !== 'archived' || session.brumeRole === 'worker') return
      if (isHostManagedSession(session) || isSharedTaskPeer(deviceId)) return
      await patchSession({ session, patch: { status: 'active' }, invoke, preferredRpcDeviceId: deviceId })
    })
  } catch {
    // The list of sessions is read again; what it says holds.
  } finally {
    chain.users -= 1
    if (chain.users === 0) chains.delete(sessionId)
  }
}
