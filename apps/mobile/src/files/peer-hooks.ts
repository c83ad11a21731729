import type { InvokeResult } from '@/device-link/client/client-types'

/** The road past the relay for files and calls. Whoever runs it installs itself here; without it, each try gives null. */
function createHook<Hook extends (...args: never[]) => unknown>() {
  let installed: Hook | null = null
  return {
    get: () => installed,
    install(hook: Hook): () => void {
      installed = hook
      return () => {
        if (installed === hook) installed = null
      }
    },
  }
}

export type PeerInvoke = (deviceId: string, channel: string, args: unknown[]) => Promise<InvokeResult | null>
const invokeHook = createHook<PeerInvoke>()
const resetHook = createHook<(deviceId: string) => void>()

export const installPeerInvoke = invokeHook.install
export const installPeerReset = resetHook.install

export async function tryMobilePeerInvoke(
  deviceId: string,
  channel: string,
  args: unknown[],
): Promise<InvokeResult | null> {
  return (await invokeHook.get()?.(deviceId, channel, args)) ?? null
}

export function resetMobilePeer(deviceId: string): void {
  resetHook.get()?.(deviceId)
}
