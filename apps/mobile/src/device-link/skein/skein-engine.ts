import { CodedError } from '@/lib/coded-error'

export interface SkeinEngineOptions {
  /** 32 bytes, base64url. */
  seed: string
  context: string
  deviceId: string
  udp: boolean
}
export interface MobileSkeinEngineInstance {
  destroy(): Promise<void>
}
export interface ByteStreamReader {
  size: number
  /** Hands the bytes from `start` to `end`, both included, to the sink. */
  read(start: number, end: number, sink: (offset: number, bytes: Uint8Array) => Promise<void>): Promise<void>
  close(): void
}
export interface NativeByteStream {
  url: string
  size: number
  isOpen(): boolean
  retain(): () => void
  close(): void
}

/** The peer network's native engine, which this app does not bring yet: nothing can be opened on it. */
export const MobileSkeinEngine = {
  available: (): boolean => false,
  async create(_options: SkeinEngineOptions, _guard: () => void): Promise<MobileSkeinEngineInstance> {
    throw new CodedError('SKEIN_NATIVE_BINARY_REQUIRED')
  },
}

/** Serves bytes to the platform's player under an address on this phone. */
export async function openNativeByteStream(
  _engine: MobileSkeinEngineInstance,
  _mimeType: string,
  _createReader: () => ByteStreamReader,
  _options: { assertCurrent: () => void; signal?: AbortSignal },
): Promise<NativeByteStream> {
  throw new CodedError('SKEIN_NATIVE_BINARY_REQUIRED')
}
