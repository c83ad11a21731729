import { expect, it } from 'vitest'
import { createProviderShareApi } from './provider-share-api.ts'

const TOKEN = 't'.repeat(43)
const person = { displayName: 'Grace', avatarUrl: 'http://x.example/a.png', region: 'global' }
const time = '2026-12-24T00:00:00Z'
const received = {
  ...{ shareId: 's', memberId: 'm', providerId: 'p', providerLabel: 'OpenAI · grace@example.com' },
  ...{ hostDeviceId: 'pc', deviceName: 'Laptop', owner: person, status: 'active' },
  ...{ hostOnline: false, hostCapable: false, standbyOnline: true },
}
const request = { ...person, requestId: 'r', pairingCode: '0123', createdAt: time, expiresAt: time }
const owned = {
  ...{ shareId: 's', providerId: 'p', providerLabel: 'P', hostDeviceId: 'pc', createdAt: time },
  ...{ members: [{ ...person, memberId: 'm', status: 'active', joinedAt: time }], requests: [request] },
}

/**
 * `account.isCurrent` is read at each check, so a test can sign the account out while a call is
 * under way.
 */
function service(answer: unknown) {
  const sent: [string, object | undefined][] = []
  const account = { isCurrent: true }
  const api = createProviderShareApi({
    captureScope: () => ({ isCurrent: () => account.isCurrent }),
    request: async (path, { body }) => {
      sent.push([path, body])
      return answer
    },
  })
  return { api, sent, account }
}

it('says what others lend, without whose account it is', async () => {
  const [share] = await service({ shares: [received] }).api.listReceived()
  // The lending computer is off, but its standby is on: `hostOnline` and `hostCapable` turn true,
  // and `hostDeviceOnline` keeps the computer's own false.
  expect(share).toMatchObject({ providerLabel: 'OpenAI', hostOnline: true, hostDeviceOnline: false, hostCapable: true })
  // The avatar has an `http:` address, which is replaced by null without refusing the share.
  expect(share?.owner.avatarUrl).toBeNull()
})

it.each([
  ['a member who was removed', { ...owned, members: [{ ...owned.members[0], status: 'removed' }] }, 'status'],
  ['a code of three digits', { ...owned, requests: [{ ...request, pairingCode: '123' }] }, 'pairing code'],
  ['a link id that is none', { ...owned, requests: [{ ...request, linkId: null }] }, 'link id'],
  ['a name of two lines', { ...owned, members: [{ ...owned.members[0], displayName: 'a\nb' }] }, 'text'],
])('refuses a whole list for %s', async (_fault, share, what) => {
  // A sound share comes first, which shows that the fault in the second discards both.
  await expect(service({ shares: [owned, share] }).api.listOwned()).rejects.toThrow(`Invalid provider share ${what}`)
})

it('sends nothing that is invalid, and nothing to another account', async () => {
  const { api, sent, account } = service({ shares: [] })
  await expect(api.preview('short')).rejects.toThrow('Invalid provider share invitation')
  await expect(api.approve('../x')).rejects.toThrow()
  // The request goes out before this call returns its promise, so the change below falls between
  // sending and reading the answer.
  const listing = api.listReceived()
  account.isCurrent = false
  await expect(listing).rejects.toThrow('Provider share account or region changed')
  await expect(api.sendRequest(TOKEN, 'card')).rejects.toThrow('account or region changed')
  // Only the listing got as far as `request`; the others failed on their arguments or on the scope
  // check.
  expect(sent).toEqual([['/api/device-link/provider-shares/received', undefined]])
})
