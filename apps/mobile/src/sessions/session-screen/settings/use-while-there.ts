import { useCallback, useRef } from 'react'
import { useDeviceLinkOperations, usePresenceListener } from '@/device-link/provider/device-link-context'
import { createMobileTamberTransport, type MobileTamberTransport } from '@/device-link/provider/host-transport'
import { CodedError } from '@/lib/coded-error'

export type AskWhileThere = <Answer>(ask: (host: MobileTamberTransport) => Promise<Answer>) => Promise<Answer>

/**
 * Asks a computer, and waits for as long as it is there: one that has gone would be waited for in vain. What it did not
 * get by then is withdrawn, or it would do on its return what was reported as failed.
 */
export function useWhileThere(deviceId: string): AskWhileThere {
  const { invoke } = useDeviceLinkOperations()
  const waiting = useRef(new Set<AbortController>())
  usePresenceListener((presence) => {
    if (presence.deviceId !== deviceId || presence.online) return
    for (const patience of waiting.current) patience.abort()
  })
  return useCallback(
    async (ask) => {
      const patience = new AbortController()
      const { signal } = patience
      const gone = new Promise<never>((_resolve, reject) => {
        signal.addEventListener('abort', () => reject(new CodedError('DEVICE_OFFLINE', 'The computer went away')))
      })
      const host = createMobileTamberTransport({
        deviceId,
        invoke: (device, channel, args) => invoke(device, channel, args, { signal }),
      })
      waiting.current.add(patience)
      try {
        return await Promise.race([gone, ask(host)])
      } finally {
        waiting.current.delete(patience)
      }
    },
    [deviceId, invoke],
  )
}
