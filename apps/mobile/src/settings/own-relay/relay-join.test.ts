/*
 * Runs the phone's join against a real relay started on this machine, with the test playing the
 * owner through a control client. Each test looks at a link, joins, waits for the phone's status
 * to change, decides as the owner, and then checks both the status and the active relay. The
 * signed-in account and the active relay are shared beyond a single phone object, so each test
 * sets the account first, and those that end up joined leave the relay again.
 */
import { createHost } from 'computer/create-host'
import { expect, onTestFinished, test, vi } from 'vitest'
import { invalidateMobileAuthOwnerForSwitch, setMobileAuthOwner } from '@/auth/auth-owner'
import { getActiveSelfHostedRelay, waitForSelfHostedRelayRoute } from '@/auth/self-hosted-relay'
import { clearSelfHostedRelay } from '@/device-link/own-relay/relay-settings'
import { ensureMobileSkeinIdentity } from '@/device-link/skein/identity/identity'
import { getPendingRelayJoinIntent, receiveRelayJoinIntent } from '@/invitations/relay-join'
import { createSandboxControl } from '../../../../../packages/sandbox/src/control-client.ts'
import { startSelfHostedRelay } from '../../../../../packages/sandbox/src/self-hosted/self-hosted-relay.ts'
import { RelayJoin } from './relay-join'

async function openRelay(accountId = 'ada') {
  // Port 0 lets the system pick a free one, so several relays can run side by side.
  const relay = await startSelfHostedRelay({ port: 0, accountId, createHost })
  // Registered right after the start, so the relay closes even if the test fails later.
  onTestFinished(() => relay.close())
  return { origin: relay.origin, owner: createSandboxControl(relay.origin) }
}

function startPhone() {
  // The join gets a function, not a fixed object, for the phone's details. The user is ada, so a
  // relay of another account has to be refused.
  const join = new RelayJoin(() => ({
    ...{ userId: 'ada', deviceId: 'phone-1', deviceName: 'Phone', appVersion: '1.0.0' },
    getAccessToken: async () => 'token',
    chatRequest: async () => null,
  }))
  // Passed without its object, so stop must work when called on its own.
  onTestFinished(join.stop)
  const status = () => join.state.get().status
  // Polls until the status has this kind and fails after five seconds.
  const reaches = (kind: string) => vi.waitFor(() => expect(status().kind).toBe(kind), { timeout: 5_000 })
  return { join, status, reaches }
}

/**
 * Takes the same way as an opened link: through the pending intent, and from there to look. A link
 * that the intent doesn't accept leads to no look at all, and the checks that follow would fail.
 */
async function look({ join }: ReturnType<typeof startPhone>, link: string) {
  receiveRelayJoinIntent(link)
  const parsed = getPendingRelayJoinIntent()?.link
  if (parsed) await join.look(parsed)
}

test('a relay joins only when both sides agree, and stays with its account until the user leaves it', async () => {
  setMobileAuthOwner('ada')
  const { owner, origin } = await openRelay()
  const phone = startPhone()
  await look(phone, await owner.createJoinLink())
  expect(phone.join.state.get()).toMatchObject({ status: { kind: 'idle' }, info: { name: 'Home relay' } })
  // Looking alone must not leave a request with the owner.
  expect(await owner.pairings()).toEqual([])

  // Not awaited, because the test has to see the waiting state and answer as the owner in the
  // meantime.
  void phone.join.join()
  await phone.reaches('waiting')
  const [request] = await owner.pairings()
  // Both sides must show the same code, or the user would have nothing to compare.
  expect(phone.status()).toMatchObject({ verifyCode: request?.verifyCode })
  // While the owner decides, the link is already used up but no relay is active yet.
  expect([getPendingRelayJoinIntent(), getActiveSelfHostedRelay()]).toEqual([null, null])
  await owner.decidePairing(request?.id as string, true)
  await phone.reaches('joined')
  const joined = getActiveSelfHostedRelay()
  expect(joined).toMatchObject({ name: 'Home relay', baseUrl: origin, signing: { deviceId: 'phone-1' } })

  invalidateMobileAuthOwnerForSwitch()
  // Checked without waiting: the relay has to be gone the moment the account is invalidated.
  expect(getActiveSelfHostedRelay()).toBeNull()
  setMobileAuthOwner('grace')
  // The relay of an account is ready only after this wait; an earlier look could find null for the
  // wrong reason.
  await waitForSelfHostedRelayRoute()
  expect(getActiveSelfHostedRelay()).toBeNull()
  setMobileAuthOwner('ada')
  await waitForSelfHostedRelayRoute()
  expect(getActiveSelfHostedRelay()).toEqual(joined)

  await clearSelfHostedRelay()
  expect(getActiveSelfHostedRelay()).toBeNull()
  // Uses the credential from before leaving, to show that the relay itself refuses it afterwards
  // and not just that the phone forgot it.
  const credentials = { authorization: `ZephynRelay ${joined?.credential}` }
  const ask = () => fetch(`${origin}/api/device-link/relay/certs`, { headers: credentials })
  // Repeated until it holds, since the relay may take the member out a little after leaving has
  // finished on the phone.
  await vi.waitFor(async () => expect((await ask()).status).toBe(401))
  // Switching away and back shows that leaving also holds for what is loaded again for ada.
  setMobileAuthOwner('grace')
  setMobileAuthOwner('ada')
  await waitForSelfHostedRelayRoute()
  expect(getActiveSelfHostedRelay()).toBeNull()
})

test('a refusal ends it, a relay that is away can be asked again, and who gives up has joined nothing', async () => {
  setMobileAuthOwner('ada')
  const { owner } = await openRelay()
  const phone = startPhone()
  const link = await owner.createJoinLink()
  await look(phone, link)
  void phone.join.join()
  await phone.reaches('waiting')
  // Here false refuses the request, where the first test passes true.
  await owner.decidePairing((await owner.pairings())[0]?.id as string, false)
  await phone.reaches('failed')
  expect(phone.status()).toMatchObject({ code: 'REJECTED', retry: null })

  // Points the link at port 1, where no relay is expected to answer: localhost%3A54321 becomes
  // localhost%3A1. The failure then names a retry, unlike the refusal above.
  await look(phone, link.replace(/localhost%3A\d+/, 'localhost%3A1'))
  expect(phone.status()).toMatchObject({ code: 'UNREACHABLE', retry: 'join' })

  await look(phone, await owner.createJoinLink())
  void phone.join.join()
  await phone.reaches('waiting')
  // Gives up before the owner agrees, so the approval on the next line comes too late and must
  // change nothing.
  phone.join.reset()
  await owner.decidePairing((await owner.pairings())[0]?.id as string, true)
  // There is no change to wait for, so a late approval gets 100 ms in which it could wrongly show
  // up.
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect([phone.status().kind, getActiveSelfHostedRelay()]).toEqual(['idle', null])

  const foreign = await openRelay('grace')
  await look(phone, await foreign.owner.createJoinLink())
  // Can be awaited, as the account mismatch ends the join without a decision by the owner.
  await phone.join.join()
  expect(phone.status()).toMatchObject({ code: 'ACCOUNT_MISMATCH', retry: null })
})

test('a relay behind its peer network alone lets the phone in by the same four digits, and puts it out again', async () => {
  setMobileAuthOwner('ada')
  const { owner, origin } = await openRelay()
  const phone = startPhone()
  await look(phone, await owner.createJoinLink({ networkOnly: true }))
  void phone.join.join()
  await phone.reaches('waiting')
  const [request] = await owner.pairings()
  expect(phone.status()).toMatchObject({ verifyCode: request?.verifyCode })
  await owner.decidePairing(request?.id as string, true)
  await phone.reaches('joined')
  const signing = { deviceId: 'phone-1', skein: { certificate: { role: 'member', subject: 'ada' } } }
  // Such a relay gives no credential of its own; the membership rests on the certificate in
  // signing.
  expect(getActiveSelfHostedRelay()).toMatchObject({ baseUrl: origin, credential: null, skeinOnly: true, signing })

  // The same device as the one that joined, but without an access token, so the directory has to
  // answer without one.
  const enrollment = { deviceId: 'phone-1', deviceName: 'Phone', getAccessToken: async () => null }
  const { api } = await ensureMobileSkeinIdentity(enrollment)
  expect(await api.directory()).not.toEqual([])
  await owner.removeMember('phone-1')
  // The same api object worked two lines earlier, so the 401 comes from the removal.
  await expect(api.directory()).rejects.toMatchObject({ status: 401 })
  // The active relay outlives this phone object, so it is left here and the next test starts
  // without one.
  await clearSelfHostedRelay()
})

test('a network that doesn’t take the phone in leaves it the relay, and says so', async () => {
  setMobileAuthOwner('ada')
  const { owner } = await openRelay()
  const phone = startPhone()
  const link = await owner.createJoinLink()
  // Swaps the value of the a parameter for 32 times x and keeps the rest: &a=abc becomes &a=
  // followed by the x's. The relay part still works, so the phone joins and only the network is
  // missing.
  await look(phone, link.replace(/([?&]a=)[^&]+/, `$1${'x'.repeat(32)}`))
  void phone.join.join()
  await phone.reaches('waiting')
  await owner.decidePairing((await owner.pairings())[0]?.id as string, true)
  await phone.reaches('joined')
  expect(phone.status()).toMatchObject({ withoutNetwork: true })
  expect(getActiveSelfHostedRelay()).toMatchObject({ name: 'Home relay', signing: { deviceId: 'phone-1' } })
  await clearSelfHostedRelay()
})
