/*
 * Runs links through redirectSystemPath and checks two things: the route it returns, and the
 * intent it leaves waiting for a screen to pick up. The intents outlive a single call, so the
 * tests reset them first and then read them through the invitation modules. The last table checks
 * the WeChat callback test on its own.
 */
import { beforeEach, expect, test } from 'vitest'
import { invalidateMobileAuthOwnerForSwitch, setMobileAuthOwner } from '@/auth/auth-owner'
import { closeChatInvite, getChatInviteIntent } from '@/invitations/chat-invite'
import { takeProviderShareLinkIntent } from '@/invitations/provider-share-link'
import { clearRelayJoinIntent, getPendingRelayJoinIntent } from '@/invitations/relay-join'
import {
  clearSharedTaskInvitationIntent,
  getPendingSharedTaskInvitationIntent,
} from '@/invitations/shared-task-invitation'
import { redirectSystemPath } from './redirect-system-path'
import { isWechatSdkCallback } from './wechat-callback'

const TOKEN = `${'a'.repeat(42)}A`
const SERVER = encodeURIComponent('https://cloud.example/')
const SHARED_TASK = `zephyn://shared-task/join?invitation=${TOKEN}&server=${SERVER}`
const PROVIDER = `zirarivo://provider-share/join?invitation=${TOKEN}&server=${SERVER}`
const RELAY = `zephyn://relay/join?u=https%3A%2F%2Frelay.example&c=${'c'.repeat(16)}&o=${TOKEN}&s=${TOKEN}`

// Intents are kept outside the tests and would leak from one to the next. The provider share has
// no clear function here, so taking it empties it; a chat invitation is closed by its id, with 0
// when none waits.
beforeEach(() => {
  setMobileAuthOwner(null)
  clearSharedTaskInvitationIntent()
  clearRelayJoinIntent()
  takeProviderShareLinkIntent()
  closeChatInvite(getChatInviteIntent()?.id ?? 0)
})

// Each row holds a link, the route when it started the app, and the route when the app was already
// running. Where these are '/' and null, the link opens no screen of its own: a launch needs some
// route, a running app stays where it is.
test.each([
  ['zephyn://auth?code=1', '/', null],
  ['zephyn:///incoming-share', '/', null],
  ['zephyn://oauth?code=1', '/', '/'],
  ['/sessions/abc?device=x', '/sessions/abc?device=x', '/sessions/abc?device=x'],
  [SHARED_TASK, '/shared-session', '/shared-session'],
  [`/shared-session?invitation=${TOKEN}&server=${SERVER}`, '/shared-session', '/shared-session'],
  ['zephyn://shared-session?invitation=short', '/shared-session', '/shared-session'],
  [PROVIDER, '/provider-share', '/provider-share'],
  [RELAY, '/relay-join', '/relay-join'],
  ['zephyn://relay', '/relay-join', '/relay-join'],
  [`zephyn://chat-invite/${TOKEN}`, '/', null],
  ['zephyn://session/a%20b?device=pc', '/sessions/a%20b?deviceId=pc', '/sessions/a%20b?deviceId=pc'],
])('%s', (path, launched, running) => {
  expect(redirectSystemPath({ path, initial: true })).toBe(launched)
  expect(redirectSystemPath({ path, initial: false })).toBe(running)
})

test('an invitation waits through the first sign-in and is dropped by the next change of account', () => {
  redirectSystemPath({ path: SHARED_TASK, initial: false })
  // Going from no owner to 'ada' is a first sign-in, so the invitation must still be there.
  setMobileAuthOwner('ada')
  expect(getPendingSharedTaskInvitationIntent()).toMatchObject({ invitation: TOKEN, server: 'https://cloud.example' })
  invalidateMobileAuthOwnerForSwitch()
  expect(getPendingSharedTaskInvitationIntent()).toBeNull()
})

test('a broken invitation clears the one that waits', () => {
  redirectSystemPath({ path: SHARED_TASK, initial: false })
  // The link still leads to the shared task screen, which must not show the older invitation in
  // its place.
  redirectSystemPath({ path: 'zephyn://shared-session?invitation=short', initial: false })
  expect(getPendingSharedTaskInvitationIntent()).toBeNull()
})

test('links of no use still reach their screens, without a link', () => {
  redirectSystemPath({ path: 'zephyn://relay', initial: false })
  expect(getPendingRelayJoinIntent()).toMatchObject({ link: null })
  redirectSystemPath({ path: PROVIDER, initial: false })
  // A useless link replaces the good one that waited. { link: null } says that a link came but
  // could not be used, while null says that none is waiting; the second take shows that the first
  // emptied it.
  redirectSystemPath({ path: 'zephyn://provider-share/other', initial: false })
  expect(takeProviderShareLinkIntent()).toEqual({ link: null })
  expect(takeProviderShareLinkIntent()).toBeNull()
})

test('a provider share becomes the link for a computer', () => {
  redirectSystemPath({ path: PROVIDER, initial: false })
  // The app that received the link is carried on as a hint behind the token, here "?app=zirarivo".
  const link = `https://cloud.example/provider-share/join#${TOKEN}?app=zirarivo`
  expect(takeProviderShareLinkIntent()).toEqual({ link })
})

test('a relay link names its relay', () => {
  redirectSystemPath({ path: RELAY, initial: false })
  expect(getPendingRelayJoinIntent()?.link).toMatchObject({ baseUrl: 'https://relay.example', ownerPublicKey: TOKEN })
})

test('a second chat invitation is only noted', () => {
  const first = `zephyn://chat-invite/${TOKEN}`
  redirectSystemPath({ path: first, initial: false })
  // The same link twice is no second invitation, so the flag stays false until a different one
  // arrives. The first link is kept even then.
  redirectSystemPath({ path: first, initial: false })
  expect(getChatInviteIntent()).toMatchObject({ link: first, hasOtherInvitation: false })
  redirectSystemPath({ path: `https://x.example/chat-invite/${'b'.repeat(32)}`, initial: false })
  expect(getChatInviteIntent()).toMatchObject({ link: first, hasOtherInvitation: true })
})

// A callback path counts under any app scheme, but a web link must match the origin and path of
// the universal link. The last row holds a broken escape, which must give false and not throw.
test.each([
  ['https://app.example/wechat/wx1/?_wechat_sdk_biz_data=1', true],
  ['https://other.example/wechat/wx1/?_wechat_sdk_biz_data=1', false],
  ['https://app.example/wechat/wx1/oauth', true],
  ['https://app.example/else', false],
  ['anything://refreshToken/', true],
  ['zephyn:///%zz', false],
])('WeChat returns with %s: %s', (link, expected) => {
  expect(isWechatSdkCallback(link, { appId: 'wx1', universalLink: 'https://app.example/wechat' })).toBe(expected)
})
