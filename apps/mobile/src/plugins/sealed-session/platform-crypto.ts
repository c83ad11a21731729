import { aesGcm } from '@/platform/device/aes-gcm'
import type { AesGcm } from '@/platform/device/aes-gcm-types'
import { randomBytes } from '@/platform/device/crypto'

export interface PluginOauthCrypto extends AesGcm {
  random(length: number): Uint8Array
}
export const pluginOauthPlatformCrypto: PluginOauthCrypto = { ...aesGcm, random: randomBytes }
