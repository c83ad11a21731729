/*
 * Ties a RelayJoin to the life of one screen and feeds it the pending invitation. The object is
 * made once and reads the signed-in user and the device through a ref, while the screen follows
 * its store.
 */
import { useEffect, useRef, useState } from 'react'
import type { RelayAccountOffer } from 'tamber-shared/own-relay/relay-account-offers'
import { useAuth } from '@/auth/auth-context'
import { useChatClient } from '@/chat/client/use-chat-client'
import { buildMobileDeviceName } from '@/device-link/provider/device-name'
import { usePendingRelayJoinIntent } from '@/invitations/relay-join'
import { useStore } from '@/lib/use-store'
import { deviceInfo } from '@/platform/device/device-info'
import { type JoiningPhone, RelayJoin } from './relay-join'

/** One screen's way into a relay; it ends with the screen. A link that comes meanwhile takes the place of the last one. */
export function useRelayJoin() {
  const { deviceId, getAccessToken, user } = useAuth()
  const chat = useChatClient()
  const phone = useRef<JoiningPhone>(null as unknown as JoiningPhone)
  // Renewed on each render, so that a join started later uses the current account and chat
  // connection, not those of the first render.
  phone.current = {
    ...{ userId: user?.id ?? '', deviceId, getAccessToken, appVersion: deviceInfo.appVersion },
    deviceName: buildMobileDeviceName({ constantsDeviceName: deviceInfo.deviceName, platform: 'android' }),
    chatRequest: chat.request,
  }
  const [join] = useState(() => new RelayJoin(() => phone.current))
  useEffect(() => join.stop, [join])

  const intent = usePendingRelayJoinIntent()
  // A link goes before an account offer. When the intent is cleared neither branch runs, so a join
  // that is waiting for the owner goes on.
  useEffect(() => {
    if (intent?.link) void join.look(intent.link)
    else if (intent?.account) void join.ask(intent.account as RelayAccountOffer)
  }, [join, intent])
  return { join, state: useStore(join.state), isSignedIn: user !== null }
}
