/** The page's operations, with their arguments in order; the first one names the connection. */
export interface PeerFileOperations {
  offer: [connection: string, iceServers: RTCIceServer[], streaming: boolean]
  answer: [connection: string, sdp: string]
  receive: [connection: string, ticket: string, size: number]
  invoke: [connection: string, request: string, timeoutMs: number | null]
  stats: [connection: string]
  close: [connection: string]
}
export type PeerFileAction = keyof PeerFileOperations
export type PeerFileCommand = {
  [Action in PeerFileAction]: { id: string; action: Action; args: PeerFileOperations[Action] }
}[PeerFileAction]

export type PeerFilePageMessage =
  | { type: 'ready' }
  | { type: 'closed'; connection: string }
  | { type: 'reply'; id: string; ok: boolean; result?: unknown }
  /** Bytes of a file, as base64, that belong at the offset. */
  | { type: 'write'; id: string; args: [connection: string, offset: number, data: string] }
export interface PeerFileWriteReply {
  type: 'writeReply'
  id: string
  ok: boolean
}
