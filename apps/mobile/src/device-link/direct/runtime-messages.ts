/** What the app tells the page that holds the peer connections, and what the page tells the app. */
export type DirectRuntimeCommand = { id: string; connection: string } & (
  | { action: 'offer'; datagrams?: boolean }
  | { action: 'accept'; sdp: string; datagrams?: boolean }
  | { action: 'answer'; sdp: string }
  | { action: 'close' }
  | { action: 'send'; text: string; sequence: number }
)
export type DirectRuntimeEvent =
  | { type: 'ready' }
  | { type: 'reply'; id: string; ok: boolean; value?: string }
  | { type: 'open'; connection: string }
  | { type: 'message'; connection: string; text: string }
  /** What the channel still holds, after the last send that the page accepted. */
  | { type: 'buffer'; connection: string; sequence: number; buffered: number }
  | { type: 'closed'; connection: string; reason?: string }
