/*
 * Checks that a sign-in frame has no effect once the timeout has passed.
 */
import { EventEmitter } from 'node:events'
import { SOCKET_AUTH_TIMEOUT_MS } from 'tamber-shared/socket-auth'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { WebSocket } from 'ws'
import { awaitSignIn } from './sign-in-sockets.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('whoever signs in after the time for it is over stays outside', () => {
  // A bare emitter will do: `awaitSignIn` only adds and removes listeners here.
  const socket = new EventEmitter()
  const taken: unknown[] = []
  awaitSignIn(socket as WebSocket, (authorization) => taken.push(authorization))
  vi.advanceTimersByTime(SOCKET_AUTH_TIMEOUT_MS)
  socket.emit('message', JSON.stringify({ type: 'auth', authorization: 'Bearer late' }))
  // The single `undefined` comes from the timeout.
  expect(taken).toEqual([undefined])
})
