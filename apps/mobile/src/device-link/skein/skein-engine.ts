import type { SkeinEngine, SkeinEngineConfig } from 'tamber-shared/skein/engine/engine-types'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent, subscribeMobileAuthOwner } from '@/auth/auth-owner'
import { CodedError } from '@/lib/coded-error'
import { aesGcm } from '@/platform/device/aes-gcm'
import { randomBytes } from '@/platform/device/crypto'
import { platformSha256 } from '@/platform/device/digest'
import { createMobileDatagramPeer } from './datagram-peers'

export type SkeinEngineOptions = SkeinEngineConfig
export type MobileSkeinEngineInstance = SkeinEngine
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

/** Holds the phone's keys for the account that is signed in now, and ends with it. */
export const MobileSkeinEngine = {
  available: (): boolean => true,
  /** Whether players can be served from this phone itself. No platform of the app lets it. */
  servesPlayers: (): boolean => false,

  async create(config: SkeinEngineOptions, guard: () => void): Promise<MobileSkeinEngineInstance> {
    const owner = getMobileAuthOwner()
    const assertCurrent = () => {
      if (!owner.accountId || !isMobileAuthOwnerCurrent(owner)) throw new CodedError('SKEIN_OWNER_CHANGED')
      guard()
    }
    assertCurrent()
    // Few have a network of their own: nobody else waits for its cryptography.
    const { createSkeinEngine } = await import('tamber-shared/skein/engine/skein-engine')
    const engine = await createSkeinEngine(config, {
      aesGcm,
      randomBytes,
      ...(platformSha256 && { digestOfWhole: platformSha256 }),
      createDatagramPeer: createMobileDatagramPeer,
    })
    const destroy = async () => {
      stopFollowing()
      await engine.destroy().catch(() => undefined)
    }
    const endUnlessCurrent = () => {
      try {
        assertCurrent()
      } catch (error) {
        void destroy()
        throw error
      }
    }
    const stopFollowing = subscribeMobileAuthOwner(() => {
      try {
        endUnlessCurrent()
      } catch {
        // It has ended: whoever still uses it hears so.
      }
    })
    endUnlessCurrent()

    const command: SkeinEngine['command'] = async (request) => {
      engine.assertCurrent()
      assertCurrent()
      const value = await engine.command(request)
      endUnlessCurrent()
      engine.assertCurrent()
      return value
    }
    return {
      identity: engine.identity,
      network: engine.network,
      assertCurrent,
      command,
      sign: (text) => command({ op: 'sign', text }),
      random: () => command({ op: 'random' }),
      destroy,
    }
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
