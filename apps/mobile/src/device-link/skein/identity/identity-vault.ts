import { decodeBase64Url } from 'tamber-shared/base64url'
import { digestOf } from 'tamber-shared/digest'
import { SKEIN_LABELS } from 'tamber-shared/skein'
import type { SkeinCertificate } from 'tamber-shared/skein/certificates'
import { verifyMobileSkeinCertificate } from 'tamber-shared/skein/signatures'
import type { MobileAuthOwner } from '@/auth/auth-owner'
import { getSecureItem, setSecureItem } from '@/auth/secure-storage'
import { getOfficialSkeinApiBaseUrl } from '@/auth/session-realm'
import { CodedError } from '@/lib/coded-error'
import { asRecord, parseJson } from '@/lib/read-record'

const VERSION = 2
const SEED_BYTES = 32

/** The phone's place in the service's own network. */
export interface VaultedIdentity {
  /** Secret; all keys come from it. */
  seed: string
  rootPublicKey: string
  certificate: SkeinCertificate
}

/** One place for each account and service; also the context of the keys there. */
export const identityVaultSlot = ({ accountKey }: MobileAuthOwner): string =>
  digestOf(JSON.stringify([SKEIN_LABELS.identityVault, accountKey, getOfficialSkeinApiBaseUrl()]))
const keyOf = (slot: string) => `zephyn.skein.official.v2.${slot}`

/** Null when there is none. A certificate that has ended since still counts: it can be renewed. Fails for another device's. */
export async function readVaultedIdentity(
  slot: string,
  { accountId }: MobileAuthOwner,
  deviceId: string,
): Promise<VaultedIdentity | null> {
  const text = await getSecureItem(keyOf(slot))
  if (text === null) return null
  const { version, seed, rootPublicKey, certificate } = asRecord(parseJson(text)) ?? {}
  const isReadable =
    version === VERSION &&
    typeof seed === 'string' &&
    decodeBase64Url(seed)?.length === SEED_BYTES &&
    typeof rootPublicKey === 'string' &&
    verifyMobileSkeinCertificate(rootPublicKey, certificate, Number(asRecord(certificate)?.issuedAt)) &&
    certificate.deviceId === deviceId &&
    certificate.subject === accountId
  if (!isReadable) throw new CodedError('SKEIN_IDENTITY_UNREADABLE')
  return { seed, rootPublicKey, certificate }
}

export const writeVaultedIdentity = (slot: string, identity: VaultedIdentity): Promise<void> =>
  setSecureItem(keyOf(slot), JSON.stringify({ version: VERSION, ...identity }), { thisDeviceOnly: true })
