/*
 * Exercises `PortableSkeinClient` against a test service: which addresses and certificates its
 * constructor accepts, how failed requests are reported, and which directory answers are refused.
 * `service.next` supplies the answer to the request that follows, so each case sets it before it
 * calls the client.
 */
import { expect, test } from 'vitest'
import type { SkeinDirectoryDevice } from '../certificates.ts'
import { PortableSkeinClient } from './signed-client.ts'
import { createTestAuthority, createTestService } from './testing/test-service.ts'

test('a client speaks with its own network alone, and only where others can’t listen', async () => {
  const service = createTestService()
  const { engine, certificate } = await service.addDevice('phone')
  const stranger = await service.addDevice('stranger')
  const open = (base: string, own = certificate, ownerPinnedHttp = false) => {
    // `verifyCertificate` approves everything here, so the mismatch below can come only from
    // comparing the certificate with the engine's identity.
    const options = { assertCurrent() {}, verifyCertificate: () => true, sha256: () => '', createWebSocket: () => null }
    const { rootPublicKey } = service.authority
    return new PortableSkeinClient(base, engine, own, rootPublicKey, { ...options, ownerPinnedHttp } as never).base
  }
  expect(open('https://relay.example/at//')).toBe('https://relay.example/at')
  expect(open('http://[::1]:80')).toBe('http://[::1]:80')
  expect(open('http://192.168.0.2', certificate, true)).toBe('http://192.168.0.2')
  // Plain HTTP beyond loopback, a host that merely begins with `localhost`, credentials in the
  // address, and a query.
  for (const base of ['http://192.168.0.2', 'http://localhost.example', 'https://a:b@relay.example', 'https://x/?q'])
    expect(() => open(base)).toThrow('SECURE_SKEIN_URL_REQUIRED')
  expect(() => open('https://relay.example', stranger.certificate)).toThrow('IDENTITY_CERTIFICATE_MISMATCH')
})

test('refusals keep their code, and a directory is taken only from the network that issued its certificates', async () => {
  const service = createTestService()
  const { client, certificate } = await service.addDevice('phone')
  // Turns the rejection into one string; a request that succeeds against expectation returns its
  // answer and fails the comparison.
  const fail = async (answer: () => Response) => {
    service.next = answer
    return client.request('GET', '/directory').catch(({ code, status }) => `${status} ${code}`)
  }
  expect(await fail(() => Response.json({ error: { code: 'TOO_MANY' } }, { status: 429 }))).toBe('429 TOO_MANY')
  expect(await fail(() => Response.json({ error: { code: 'no code' } }, { status: 500 }))).toBe(
    '500 SKEIN_REQUEST_FAILED',
  )
  // The body can't be parsed as JSON, yet the status survives.
  expect(await fail(() => new Response('<html>', { status: 502 }))).toBe('502 SKEIN_REQUEST_FAILED')
  expect(
    await fail(() => {
      throw new TypeError('fetch failed')
    }),
  ).toBe('0 SKEIN_NETWORK_ERROR')

  const other = createTestAuthority()
  const listing = (listed: typeof certificate, rootPublicKey = service.authority.rootPublicKey) => {
    const device: SkeinDirectoryDevice = {
      certificate: listed,
      name: '',
      online: true,
      remoteControlEnabled: false,
      capabilities: [],
    }
    service.next = () => Response.json({ rootPublicKey, devices: [device] })
    return client.directory()
  }
  expect(await listing(certificate)).toMatchObject([{ certificate: { deviceId: 'phone' } }])
  const { identity } = other.createKeys('intruder')
  // The first certificate comes from a foreign authority, the second from the right one but made
  // out with another second argument; the third is the accepted one beside a foreign root key.
  await expect(listing(other.certify(identity))).rejects.toThrow('UNTRUSTED_DIRECTORY')
  await expect(listing(service.authority.certify(identity, 'grace'))).rejects.toThrow('UNTRUSTED_DIRECTORY')
  await expect(listing(certificate, other.rootPublicKey)).rejects.toThrow('UNTRUSTED_DIRECTORY')
})
