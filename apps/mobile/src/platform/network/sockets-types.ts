export interface SocketCloseEvent {
  code: number
  reason: string
}

/** What the app uses of a WebSocket. */
export interface PlatformSocket {
  readonly readyState: number
  /** Bytes given to `send` that have not left the device yet. */
  readonly bufferedAmount: number
  binaryType: 'arraybuffer' | 'blob'
  onopen: (() => void) | null
  onmessage: ((event: { data: unknown }) => void) | null
  onclose: ((event: SocketCloseEvent) => void) | null
  onerror: ((event: unknown) => void) | null
  send(data: string | ArrayBuffer | Uint8Array<ArrayBuffer>): void
  close(code?: number, reason?: string): void
}

export interface SocketOptions {
  headers?: Record<string, string>
}
