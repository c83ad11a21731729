import { CodedError, errorCode } from '@/lib/coded-error'
import type { PeerFileDescription } from '../../media/peer-hooks'
import type { RemoteMediaResult } from '../../media/remote-media'

/** Failures after which no other road may be tried: nobody waits any more, or what came is not the file. */
const FINAL = ['FILE_PEER_CANCELLED', 'FILE_PEER_CHANGED']

type Result = RemoteMediaResult
export interface DeviceFileSources {
  cacheFirst?: {
    read(): Promise<Result | null>
    /** Gets a newer result that came after the copy was handed out. */
    retain(result: Result): Promise<void>
  }
  /** What the file is, without its bytes. A small rendering comes whole. */
  prepare(): Promise<Result>
  /** The same, asked for a copy that is shown already. */
  revalidate(): Promise<Result>
  inline(): Promise<Result>
  inlineCache?: { read(version: string): Promise<Result | null>; store(result: Result): void }
  peerStream?(file: PeerFileDescription): Promise<Result | null>
  peer(file: PeerFileDescription): Promise<Result | null>
  fallback(): Promise<Result>
  /** Frees what a result holds that nobody will use. */
  discard(result: Result): void
  isCurrent(): boolean
  signal?: AbortSignal
}

const isComplete = ({ inlineBase64, ossKey }: Result) => inlineBase64 !== undefined || !!ossKey

/** Brings a computer's file by the shortest road that is open: a copy here, a stream, its bytes in the answer, the direct way, the object storage. */
export async function readDeviceFile(sources: DeviceFileSources): Promise<Result> {
  const { cacheFirst, inlineCache, signal } = sources
  const checked = <Found extends Result | null>(result: Found): Found => {
    if (sources.isCurrent() && !signal?.aborted) return result
    if (result) sources.discard(result)
    throw new CodedError('FILE_PEER_CANCELLED')
  }

  const copy = cacheFirst ? checked(await cacheFirst.read().catch(() => null)) : null
  if (copy && cacheFirst) {
    void refresh(sources, copy, cacheFirst.retain).catch(() => undefined)
    return copy
  }
  const prepared = checked(await sources.prepare())
  if (isComplete(prepared)) return prepared
  const { size, mimeType, version, transferRequired } = prepared
  const file = size !== undefined && mimeType ? { size, mimeType, ...(version && { version }) } : null

  const stream = file && sources.peerStream ? checked(await sources.peerStream(file)) : null
  if (stream) return stream
  if (transferRequired !== true) {
    const known = version && inlineCache ? checked(await inlineCache.read(version)) : null
    if (known) return known
    const answer = checked(await sources.inline())
    if (answer.inlineBase64 !== undefined) inlineCache?.store(answer)
    if (isComplete(answer)) return answer
  }
  const staged = file ? checked(await takePeer(sources, file)) : null
  return staged ?? checked(await sources.fallback())
}

async function takePeer({ peer }: DeviceFileSources, file: PeerFileDescription): Promise<Result | null> {
  try {
    return await peer(file)
  } catch (error) {
    if (FINAL.includes(errorCode(error) ?? '')) throw error
    return null
  }
}

/** The copy is on the screen; when the computer has another version, that one follows. */
async function refresh(
  { revalidate, fallback, isCurrent, signal }: DeviceFileSources,
  copy: Result,
  retain: (result: Result) => Promise<void>,
): Promise<void> {
  const { version } = await revalidate()
  if (!version || version === copy.version || !isCurrent() || signal?.aborted) return
  await retain(await fallback())
}
