import { RELAY_AUTHORIZATION_SCHEME } from 'tamber-shared/relay-auth'
import type { SkeinCertificate } from 'tamber-shared/skein/certificates'
import type { MobileAuthOwner } from '@/auth/auth-owner'
import type { SelfHostedRelay } from '@/auth/self-hosted-relay'
import { CodedError } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { privateNetworkOf } from '../../own-relay/relay-records'
import { completeSelfHostedSkeinMembership } from '../../own-relay/relay-settings'
import { parseMobileSkeinMembership } from '../../own-relay/skein-membership'
import { MobileSkeinEngine } from '../skein-engine'
import { enroll } from './enrollment'
import { postToService } from './service-post'

/** The keys by which this phone is known in its relay's own network: it signs with the one that the relay knows. */
export function relayEngineConfig({ relayId, signing }: SelfHostedRelay) {
  if (!signing) throw new CodedError('SKEIN_IDENTITY_MISMATCH')
  return { seed: signing.seed, context: relayId, deviceId: signing.deviceId, legacySigning: true, udp: false }
}

/** Null until the phone has a certificate, which `becomeMember` gets. */
export function relayIdentity(relay: SelfHostedRelay) {
  const membership = parseMobileSkeinMembership(relay.signing?.skein)
  const { rootPublicKey, certificate } = membership ?? {}
  return certificate && rootPublicKey ? { rootPublicKey, certificate, config: relayEngineConfig(relay) } : null
}

/** The relay's owner let this phone in already: now it takes its place in the network, too. */
export async function becomeMember(
  relay: SelfHostedRelay,
  owner: MobileAuthOwner,
  deviceName: string,
  guard: () => void,
): Promise<void> {
  const { relayId, baseUrl, signing, credential } = relay
  if (!signing || !credential) throw new CodedError('SKEIN_IDENTITY_MISMATCH')
  const config = relayEngineConfig(relay)
  const networkId = privateNetworkOf(relayId)
  const rootPublicKey = signing.ownerPublicKey
  const { pending } = parseMobileSkeinMembership(signing.skein) ?? {}
  const authorization = `${RELAY_AUTHORIZATION_SCHEME} ${credential}`
  const certificate =
    (pending && (await askForDecision(baseUrl, { networkId, ...pending }, guard))) ??
    (await enroll({ baseUrl, networkId, deviceName, config, authorization, rootPublicKey }, guard)).certificate

  const engine = await MobileSkeinEngine.create(config, guard)
  const { signingKey, transportKey } = engine.identity
  await engine.destroy()
  guard()
  await completeSelfHostedSkeinMembership({
    ...{ owner, relayId, seed: signing.seed, expectedSigningKey: signingKey, expectedTransportKey: transportKey },
    membership: { version: 2, networkId, rootPublicKey, certificate },
  })
}

/** What became of the request that went out when the phone joined; null when the relay no longer knows it. */
async function askForDecision(
  baseUrl: string,
  question: { networkId: string; requestId: string; pollToken: string },
  guard: () => void,
): Promise<SkeinCertificate | null> {
  const answer = await postToService(baseUrl, '/api/skein/join/status', question, guard).catch((error) => {
    guard()
    if (error?.status === 403 || error?.status === 404) return null
    throw error
  })
  const { status, certificate } = asRecord(answer) ?? {}
  return status === 'approved' ? (certificate as SkeinCertificate) : null
}
