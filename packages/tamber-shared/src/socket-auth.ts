export interface SocketAuthFrame {
  type: 'auth'
  authorization: string // the header's value: "Bearer <token>", "Bearer <voice ticket>" or "ZephynRelay <credential>"
}
export const SOCKET_AUTH_TIMEOUT_MS = 5_000
export const SOCKET_AUTH_REFUSED = { code: 4401, reason: '401 unauthorized' }
