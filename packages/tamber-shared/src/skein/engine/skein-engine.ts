/*
 * Turns one device's configuration into an engine whose work all goes through a single `command`
 * call. The signing seed and transport keys are derived once at the start and shared by the
 * handlers through the closure. A command is first checked against `isDestroyed`, then passed by
 * its `op` to the handler, which signs by itself or hands the work to the media vault or the peer
 * network. The network exists only when `config.udp` is set, and it is listening before the engine
 * is returned.
 */
import { ed25519 } from '@noble/curves/ed25519.js'
import { randomBytes as secureRandomBytes } from '@noble/hashes/utils.js'
import { webAesGcm } from '../../aes-gcm.ts'
import { systemClock } from '../../clock.ts'
import { fromBase64Url, toBase64Url, utf8 } from '../encodings.ts'
import { SkeinError } from '../skein-error.ts'
import type {
  SkeinAnswer,
  SkeinCommands,
  SkeinEngine,
  SkeinEngineConfig,
  SkeinEngineIdentity,
  SkeinPlatform,
  SkeinRequest,
} from './engine-types.ts'
import { deviceNotificationKeys, deviceSigningSeed, deviceTransportKeys, signingKeyOf } from './keys.ts'
import { MediaVault } from './media-vault.ts'
import { PeerNetwork } from './peer-network.ts'
import { sealNotification } from './sealed-notifications.ts'

/**
 * 24 bytes divide evenly by 3, so base64url gives exactly 32 characters with no remainder.
 */
const RANDOM_BYTES = 24
/** Long enough for a few repetitions and another way. */
const CHECK_MS = 5_000

/**
 * Mapped over `SkeinCommands`, so a command added there without a handler here fails to compile.
 */
type Handlers = {
  [Op in keyof SkeinCommands]: (request: SkeinRequest<Op>) => SkeinAnswer<Op> | Promise<SkeinAnswer<Op>>
}

/** Holds one device's keys, signs and encrypts by them, and carries its connections. */
export async function createSkeinEngine(config: SkeinEngineConfig, platform: SkeinPlatform = {}): Promise<SkeinEngine> {
  const { clock = systemClock, randomBytes = secureRandomBytes, aesGcm = webAesGcm } = platform
  const signingSeed = deviceSigningSeed(config)
  const own = deviceTransportKeys(config)
  // `enrollDevice` sends these strings and compares the certificate with them by `===`, so their
  // encoding must stay the same.
  const identity: SkeinEngineIdentity = {
    deviceId: config.deviceId,
    signingKey: toBase64Url(signingKeyOf(signingSeed)),
    transportKey: toBase64Url(own.public),
  }
  const media = new MediaVault(own, aesGcm, randomBytes, platform.digestOfWhole)
  const network = config.udp ? new PeerNetwork({ own, randomBytes }, clock, platform) : null
  await network?.listen()
  let isDestroyed = false

  // Asked on each use, so an engine without a network still signs and handles media, and fails
  // only for connection commands.
  const connections = (): PeerNetwork => {
    if (!network) throw new SkeinError('SKEIN_ENGINE_WITHOUT_NETWORK')
    return network
  }
  const handlers: Handlers = {
    identity: () => identity,
    sign: ({ text }) => toBase64Url(ed25519.sign(utf8(text), signingSeed)),
    random: () => toBase64Url(randomBytes(RANDOM_BYTES)),

    mediaCreateUpload: ({ recipientKey, size, binding }) => media.createUpload(recipientKey, size, binding),
    mediaEncrypt: ({ id, data }) => media.encrypt(id, data),
    mediaFinish: ({ id }) => media.finish(id),
    mediaOpen: ({ header, headerSha256, binding }) => media.openHeader(header, headerSha256, binding),
    mediaDecrypt: ({ id, index, data }) => media.decrypt(id, index, data),
    mediaClose: ({ id }) => media.close(id),

    notificationKey() {
      const keys = deviceNotificationKeys(config)
      return { secret: toBase64Url(keys.secret), encryptionKey: toBase64Url(keys.public) }
    },
    // Fails when text and signature, together as JSON, exceed 3,000 bytes.
    notificationSeal({ recipientKey, text }) {
      return toBase64Url(sealNotification(signingSeed, fromBase64Url(recipientKey), text, randomBytes))
    },

    connect: (request) => connections().connect(request),
    openStream: ({ id, priority }) =>
      connections()
        .connection(id)
        .openStream(priority === 'interactive'),
    write: ({ id, stream, data }) => connections().connection(id).write(stream, data),
    finish: ({ id, stream }) => connections().connection(id).finish(stream),
    probe: ({ id, address }) => connections().probe(id, address),
    check: ({ id }) => connections().connection(id).prove(CHECK_MS),
    poll: ({ id }) => connections().connection(id).takeState(),
    disconnect: ({ id }) => connections().disconnect(id),
  }
  const engine: SkeinEngine = {
    identity,
    network,
    assertCurrent() {
      if (isDestroyed) throw new SkeinError('SKEIN_ENGINE_CLOSED')
    },
    // Being async, it turns whatever the check or a handler throws into a rejection. The casts are
    // needed because TypeScript can't tie `op` to its own request type here.
    async command({ op, ...command }) {
      engine.assertCurrent()
      return handlers[op](command as never) as never
    },
    sign: (text) => engine.command({ op: 'sign', text }),
    random: () => engine.command({ op: 'random' }),
    // The flag goes up before the seed is zeroed, so no later command can sign with zeros. A
    // second call does nothing.
    async destroy() {
      if (isDestroyed) return
      isDestroyed = true
      network?.close()
      signingSeed.fill(0)
    },
  }
  return engine
}
