/*
 * Adapts a platform socket, which has one handler slot per event, to the listener lists that the
 * device-link client uses. Frames pass through the traffic meter in both directions on their way.
 */
import { openSocket } from '@/platform/network/sockets'
import type { DeviceLinkSocket } from '../client/client-types'
import { recordDeviceLinkWireFrame } from './metering/traffic-meter'

type Listener = (first?: unknown, second?: unknown) => void

/** The relay's WebSocket with the events that the device-link client listens to. */
export interface RnWsLike extends DeviceLinkSocket {
  emit(event: string, first?: unknown, second?: unknown): void
  terminate(): void
}

export function createRnWebSocket(url: string, headers: Record<string, string>): RnWsLike {
  const listeners = new Map<string, Listener[]>()
  const socket = openSocket(url, { headers })
  const wrapper: RnWsLike = {
    on(event: string, listener: (...args: never[]) => void) {
      // The list is replaced, not extended, so a listener added while an event is being delivered
      // first hears the next one.
      listeners.set(event, [...(listeners.get(event) ?? []), listener as Listener])
    },
    emit(event, first, second) {
      for (const listener of listeners.get(event) ?? []) listener(first, second)
    },
    send(data) {
      // Metered before sending, so a frame counts even if send throws.
      recordDeviceLinkWireFrame('out', data)
      socket.send(data)
    },
    close: (code, reason) => socket.close(code, reason),
    terminate() {
      try {
        socket.close()
      } catch {
        // It is gone already.
      }
    },
    // A getter, because the amount changes while the socket drains and a copy would stay at its
    // first value.
    get bufferedAmount() {
      return socket.bufferedAmount
    },
  }
  socket.onopen = () => wrapper.emit('open')
  socket.onmessage = (event) => {
    const data = event.data ?? ''
    recordDeviceLinkWireFrame('in', data)
    // Listeners get an object and turn it into text themselves through toString().
    wrapper.emit('message', { toString: () => String(data) })
  }
  socket.onclose = (event) => wrapper.emit('close', event.code, event.reason)
  socket.onerror = (event) => {
    const message = (event as { message?: unknown } | undefined)?.message
    wrapper.emit('error', new Error(typeof message === 'string' && message ? message : 'WebSocket error'))
  }
  return wrapper
}
