import { createHash, randomBytes, randomUUID } from 'node:crypto'
import type { Clock } from 'tamber-shared/clock'
import {
  createRelaySigningKey,
  issueRelayDeviceCert,
  type RelayDeviceCert,
  type RelaySigningKey,
} from 'tamber-shared/own-relay/relay-certificates'
import { RELAY_AUTHORIZATION_SCHEME } from 'tamber-shared/relay-auth'
import type { Member } from '../relay/relay-link.ts'
import { Refusal } from '../server/reply.ts'
import type { State } from '../state.ts'
import { relayCrypto } from './relay-crypto.ts'

const MIGRATIONS = [
  'CREATE TABLE own_relay (relay_id TEXT NOT NULL, seed TEXT NOT NULL, public_key TEXT NOT NULL) STRICT',
  `CREATE TABLE own_relay_members (
     device_id TEXT PRIMARY KEY, credential_hash TEXT NOT NULL, joined_at INTEGER NOT NULL, cert TEXT NOT NULL) STRICT`,
]

const hashOf = (credential: string) => createHash('sha256').update(credential).digest('hex')

/** Who may use the relay, by the word of its owner's key. */
export function createMembers(state: State, clock: Clock, accountId: string) {
  state.migrate('own_relay', MIGRATIONS)
  type Relay = { relay_id: string; seed: string; public_key: string }
  if (!state.get('SELECT * FROM own_relay')) {
    const { seed, publicKey } = createRelaySigningKey(relayCrypto)
    state.run('INSERT INTO own_relay VALUES (?, ?, ?)', randomUUID(), seed, publicKey)
  }
  const { relay_id: relayId, seed, public_key: ownerPublicKey } = state.get<Relay>('SELECT * FROM own_relay') as Relay
  const listeners = new Set<() => void>()
  const dismissals = new Set<(deviceId: string) => void>()
  const tell = () => {
    for (const listener of listeners) listener()
  }

  return {
    relayId,
    ownerPublicKey,
    /** With the owner's key; gives the signature in base64url. */
    signAsOwner: (text: string): string =>
      Buffer.from(relayCrypto.ed25519Sign(Buffer.from(seed, 'base64url'), Buffer.from(text))).toString('base64url'),
    certificates: (): RelayDeviceCert[] =>
      state.all<{ cert: string }>('SELECT cert FROM own_relay_members').map(({ cert }) => JSON.parse(cert)),
    /** Called after each change of the certificates. */
    onChange: (listener: () => void) => void listeners.add(listener),

    /** A device that joins again gets a new credential; the old one ends. */
    admit(deviceId: string, { publicKey }: Pick<RelaySigningKey, 'publicKey'>, role: 'owner' | 'member') {
      const fields = { relayId, deviceId, publicKey, role, issuedAt: clock.now() }
      const cert = issueRelayDeviceCert(relayCrypto, seed, fields)
      const credential = randomBytes(32).toString('base64url')
      state.run(
        'INSERT OR REPLACE INTO own_relay_members VALUES (?, ?, ?, ?)',
        deviceId,
        hashOf(credential),
        clock.now(),
        JSON.stringify(cert),
      )
      tell()
      return { credential, cert }
    },
    /** Its credential ends, and nobody takes its signature for good any more. It may belong to the peer network alone. */
    dismiss(deviceId: string): void {
      if (state.run('DELETE FROM own_relay_members WHERE device_id = ?', deviceId) > 0) tell()
      for (const listener of [...dismissals]) listener(deviceId)
    },
    /** Returns its own unsubscribe. */
    onDismiss(listener: (deviceId: string) => void): () => void {
      dismissals.add(listener)
      return () => void dismissals.delete(listener)
    },

    /** Only the relay's own credentials count: an account's token means nothing here. */
    authenticate(authorization: string | undefined): Member {
      const [scheme, credential = ''] = authorization?.split(' ') ?? []
      const found =
        scheme === RELAY_AUTHORIZATION_SCHEME &&
        state.get<{ device_id: string; joined_at: number }>(
          'SELECT * FROM own_relay_members WHERE credential_hash = ?',
          hashOf(credential),
        )
      if (!found) throw new Refusal(401, 'INVALID_CREDENTIAL', 'This device has not joined the relay')
      const { device_id: deviceId, joined_at: signedInAt } = found
      return { accountId, deviceId, signedInAt, sessionId: `relay ${deviceId}` }
    },
  }
}
export type Members = ReturnType<typeof createMembers>
