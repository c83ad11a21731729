import { afterEach, expect, test, vi } from 'vitest'
import { openSocket } from './sockets.ts'

/** As Android's: the system knows a connection only once it stands, and ignores closing it before. */
class AndroidSocket {
  static last: AndroidSocket
  readyState = 0
  stands = false
  onopen: (() => void) | null = null
  constructor() {
    AndroidSocket.last = this
  }
  close(): void {
    if (this.readyState >= 2) return
    this.readyState = 2
    this.stands = false
  }
  connected(): void {
    this.readyState = 1
    this.stands = true
    this.onopen?.()
  }
}
afterEach(() => void vi.unstubAllGlobals())

test('a connection that was given up before it stood does not stay open', () => {
  vi.stubGlobal('WebSocket', AndroidSocket)
  const socket = openSocket('wss://relay.example')
  const opened = vi.fn()
  socket.onopen = opened
  socket.close()
  AndroidSocket.last.connected()
  expect(AndroidSocket.last.stands).toBe(false)
  expect(opened).not.toHaveBeenCalled()
})
