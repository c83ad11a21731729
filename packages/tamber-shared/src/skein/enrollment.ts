import { isRecord } from '../is-record.ts'
import { enrollPayload, SKEIN_ENROLL_PATH } from '../skein.ts'
import type { SkeinCertificate } from './certificates.ts'
import type { SkeinEngine } from './engine/engine-types.ts'
import { verifyMobileSkeinCertificate } from './signatures.ts'
import { SkeinError } from './skein-error.ts'

interface Enrollment {
  engine: SkeinEngine
  networkId: string
  deviceName: string
  /** Known beforehand on a relay of one's own; no other will do there. */
  rootPublicKey?: string | undefined
  /** Asks the service in the name of the account, and gives its answer. */
  post(path: string, body: object): Promise<unknown>
}

/** Has the network certify the engine's keys. */
export async function enrollDevice({ engine, networkId, deviceName, rootPublicKey, post }: Enrollment) {
  const { deviceId, signingKey, transportKey } = engine.identity
  const request = { networkId, deviceId, signingKey, transportKey, at: Date.now() }
  const signature = await engine.sign(enrollPayload(request))
  const answer = await post(SKEIN_ENROLL_PATH, { ...request, name: deviceName, signature })
  const { rootPublicKey: root, certificate } = isRecord(answer) ? answer : {}
  const isOurs =
    typeof root === 'string' &&
    (rootPublicKey === undefined || rootPublicKey === root) &&
    verifyMobileSkeinCertificate(root, certificate) &&
    certificate.networkId === networkId &&
    certificate.deviceId === deviceId &&
    certificate.signingKey === signingKey &&
    certificate.transportKey === transportKey
  if (!isOurs) throw new SkeinError('SKEIN_IDENTITY_MISMATCH')
  return { rootPublicKey: root, certificate: certificate as SkeinCertificate }
}
