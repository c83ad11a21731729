/*
 * Joins the device's AES-GCM functions and its random bytes into the one crypto object that a
 * sealed conversation needs.
 */
import type { AesGcm } from 'tamber-shared/aes-gcm'
import { aesGcm } from '@/platform/device/aes-gcm'
import { randomBytes } from '@/platform/device/crypto'

export interface PluginOauthCrypto extends AesGcm {
  random(length: number): Uint8Array
}
export const pluginOauthPlatformCrypto: PluginOauthCrypto = { ...aesGcm, random: randomBytes }
