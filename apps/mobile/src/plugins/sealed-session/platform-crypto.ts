import { aesGcm } from '@/platform/device/aes-gcm'
import type { AesGcm } from 'tamber-shared/aes-gcm'
import { randomBytes } from '@/platform/device/crypto'

export interface PluginOauthCrypto extends AesGcm {
  random(length: number): Uint8Array
}
export const pluginOauthPlatformCrypto: PluginOauthCrypto = { ...aesGcm, random: randomBytes }
