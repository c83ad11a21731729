/*
 * Sends notifications from one device to another and opens them again, with a service in between
 * that is reduced to a list of the ciphertexts it was given. Both ends use the engines and
 * certificates of the test service, so sealing, signing and the trust checks really run. The tests
 * cover shortening to size, refusal by the receiver and refusal by the sender.
 */
import { expect, test } from 'vitest'
import { notificationKeyPayload } from '../skein.ts'
import type { SkeinDirectoryDevice } from './certificates.ts'
import type { PortableSkeinClient } from './client/signed-client.ts'
import { createTestService } from './client/testing/test-service.ts'
import { openSkeinNotification, type SkeinNotification, sendSkeinNotification } from './notifications.ts'

const NEWS = { category: 'session-done', deepLink: '/sessions/s1', collapseId: 's1' }

/** Two devices of an account, and what the service between them is given. */
async function startPair() {
  const service = createTestService()
  const [desk, phone] = [await service.addDevice('desk'), await service.addDevice('phone')]
  const { secret, encryptionKey } = await phone.engine.command({ op: 'notificationKey' })
  const { networkId, deviceId } = phone.certificate
  const key = { v: 2, networkId, deviceId, encryptionKey }
  // The phone signs its own encryption key, because a sender accepts that key only under the
  // signing key in the phone's certificate.
  const notificationKey = { ...key, signature: await phone.engine.sign(notificationKeyPayload(key)) }
  const listed = { certificate: phone.certificate, notificationKey } as SkeinDirectoryDevice
  const posted: string[] = []
  const { certificate, rootPublicKey } = desk.client
  // Has just the three members that sending reads: the certificate, the root key and request.
  const client = {
    ...{ certificate, rootPublicKey },
    request: async (_method: string, _path: string, body: { ciphertext: string }) => void posted.push(body.ciphertext),
  } as unknown as PortableSkeinClient
  // What the phone needs for opening: its own secret, and the desk as its one known peer.
  const delivery = {
    ...{ networkId, deviceId, secret },
    peers: { desk: certificate.signingKey },
    peerExpiresAt: { desk: certificate.expiresAt },
  }
  return {
    ...{ listed, delivery, phone },
    send: async (news: SkeinNotification, device = listed) => {
      await sendSkeinNotification(client, desk.engine, device, news)
      // Taken off the list, so each send returns its own ciphertext.
      return posted.pop() as string
    },
  }
}

test('a notification opens on the device that it is for, and says as much as fits', async () => {
  const { send, delivery } = await startPair()
  // The avatar makes the first attempt, with 640 characters of body, too large. That one failure
  // both drops the avatar and moves on to the next limit, hence 320 below. Lengths count code
  // points, so 128 plants remain although each takes two UTF-16 units.
  const sender = { id: 'moss', avatar: 'x'.repeat(4_000) }
  const sealed = await send({ ...NEWS, title: '🌱'.repeat(200), body: '葉'.repeat(700), sender })
  expect(sealed).not.toContain('session-done')
  const opened = openSkeinNotification(delivery, sealed)
  expect(opened).toMatchObject({ ...NEWS, title: '🌱'.repeat(128), body: '葉'.repeat(320), sender: { id: 'moss' } })
})

test('only trusted devices are told and heard, and only while it is news', async () => {
  const { send, delivery, listed, phone } = await startPair()
  const sealed = await send({ ...NEWS, title: 'Moss' })
  expect(openSkeinNotification(delivery, sealed)?.title).toBe('Moss')
  // One change each: a foreign signing key for the desk, a peer that expired long ago, another
  // addressee than the sealed text names, and another secret.
  const refused = [
    { ...delivery, peers: { desk: phone.certificate.signingKey } },
    { ...delivery, peerExpiresAt: { desk: 1 } },
    { ...delivery, deviceId: 'another' },
    { ...delivery, secret: 'A'.repeat(43) },
  ]
  for (const other of refused) expect(openSkeinNotification(other, sealed)).toBeNull()
  // The limit is 3,600,000 ms, so this is 100 seconds too late.
  expect(openSkeinNotification(delivery, sealed, Date.now() + 3_700_000)).toBeNull()

  const { notificationKey } = listed
  // The old signature stays while the encryption key changes, so the sender stops before it seals
  // or posts anything.
  const forged = {
    ...listed,
    notificationKey: notificationKey && { ...notificationKey, encryptionKey: 'B'.repeat(43) },
  }
  await expect(send({ ...NEWS, title: 'Moss' }, forged)).rejects.toThrow('UNTRUSTED_NOTIFICATION_KEY')
})
