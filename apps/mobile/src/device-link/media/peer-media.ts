import { FILE_PEER_MAX_BYTES } from 'tamber-shared/file-peer/file-peer-messages'
import type { RemoteMediaResult } from './remote-media'

export const PEER_FILE_DISK_RESERVE_BYTES = 268_435_456
const MAX_STAGED_BYTES = 4_294_967_296
const STAGED_MS = 300_000

/** Sound or video that a player reads piece by piece. */
export interface PeerMediaPlayback {
  url: string
  isOpen(): boolean
  retain?(): () => void
  close(): void
}

/** Files that stand on the phone only until somebody has taken what they need. */
const staged = new Map<string, { size: number; dispose: () => unknown; timer: ReturnType<typeof setTimeout> }>()
let stagedBytes = 0
/** What a result stands for, without a member that could be stored or sent. */
const files = new WeakMap<RemoteMediaResult, { uri: string; expiresAt: string }>()
const playbacks = new WeakMap<RemoteMediaResult, PeerMediaPlayback>()

const fits = (size: unknown): size is number =>
  Number.isSafeInteger(size) &&
  (size as number) >= 0 &&
  (size as number) <= FILE_PEER_MAX_BYTES &&
  stagedBytes + (size as number) <= MAX_STAGED_BYTES

/** False when there is no room: the caller keeps its file. */
export function recordPeerMedia(result: RemoteMediaResult, uri: string, dispose: () => unknown): boolean {
  const { size } = result
  if (!fits(size)) return false
  staged.set(uri, { size, dispose, timer: setTimeout(() => releasePeerMedia(uri), STAGED_MS) })
  stagedBytes += size
  files.set(result, { uri, expiresAt: new Date(Date.now() + STAGED_MS).toISOString() })
  return true
}

export function releasePeerMedia(uri: string | undefined): void {
  const file = uri === undefined ? undefined : staged.get(uri)
  if (uri === undefined || !file) return
  staged.delete(uri)
  stagedBytes -= file.size
  clearTimeout(file.timer)
  void Promise.resolve()
    .then(file.dispose)
    .catch(() => undefined)
}

/** For a viewer: the file stays until the returned function is called, however long that takes. */
export function holdPeerMedia(uri: string): () => void {
  clearTimeout(staged.get(uri)?.timer)
  return () => releasePeerMedia(uri)
}

export function clearPeerMedia(): void {
  for (const uri of [...staged.keys()]) releasePeerMedia(uri)
}

export const canStagePeerMedia = (size: number, freeBytes = Number.POSITIVE_INFINITY): boolean =>
  fits(size) && freeBytes >= 2 * size + PEER_FILE_DISK_RESERVE_BYTES

export const peerMediaUri = (result: RemoteMediaResult): string | undefined => files.get(result)?.uri
export const peerMediaExpiry = (result: RemoteMediaResult): string | undefined => files.get(result)?.expiresAt

export function recordPeerMediaPlayback(result: RemoteMediaResult, playback: PeerMediaPlayback): void {
  playbacks.set(result, playback)
}
export const peerMediaPlayback = (result: RemoteMediaResult): PeerMediaPlayback | undefined => playbacks.get(result)
