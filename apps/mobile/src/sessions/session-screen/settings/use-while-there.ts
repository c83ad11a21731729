import { useCallback, useRef } from 'react'
import { usePresenceListener } from '@/device-link/provider/device-link-context'
import { CodedError } from '@/lib/coded-error'

/** Waits for a computer's answer for as long as the computer is there: one that has gone would be waited for in vain. */
export function useWhileThere(deviceId: string): <Answer>(answer: Promise<Answer>) => Promise<Answer> {
  const waiting = useRef(new Set<(error: Error) => void>())
  usePresenceListener((presence) => {
    if (presence.deviceId !== deviceId || presence.online) return
    for (const fail of waiting.current) fail(new CodedError('DEVICE_OFFLINE', 'The computer went away'))
  })
  return useCallback(async (answer) => {
    let end: (error: Error) => void = () => undefined
    const gone = new Promise<never>((_resolve, reject) => {
      end = reject
    })
    waiting.current.add(end)
    try {
      return await Promise.race([answer, gone])
    } finally {
      waiting.current.delete(end)
    }
  }, [])
}
