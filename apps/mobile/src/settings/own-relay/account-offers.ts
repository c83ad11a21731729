/*
 * Reads the relay offers kept as an account preference whenever the screen comes to the front, and
 * returns those that other devices own. The list starts out empty and is emptied again when the
 * chat owner changes. A failed read leaves the offers as they were.
 */
import { useCallback, useEffect, useState } from 'react'
import {
  parseRelayAccountOffers,
  RELAY_OFFERS_PREFERENCE,
  type RelayAccountOffer,
} from 'tamber-shared/own-relay/relay-account-offers'
import { useAuth } from '@/auth/auth-context'
import { useChatClient } from '@/chat/client/use-chat-client'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { readAccountPreference } from './account-invite'

/** The relays that the user's computers offer to their other devices. */
export function useRelayAccountOffers(): RelayAccountOffer[] {
  const { deviceId } = useAuth()
  const chat = useChatClient()
  const [offers, setOffers] = useState<RelayAccountOffer[]>([])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another account begins without offers
  useEffect(() => setOffers([]), [chat.owner])
  useFocusEffect(
    useCallback(() => {
      if (!chat.enabled) return
      let isInFront = true
      readAccountPreference(chat.request, RELAY_OFFERS_PREFERENCE).then(
        ({ value }) => {
          // An answer that comes after the screen lost focus, or once the chat client no longer
          // counts as current, is dropped.
          if (isInFront && chat.current()) setOffers(parseRelayAccountOffers(value))
        },
        () => undefined,
      )
      return () => {
        isInFront = false
      }
    }, [chat]),
  )
  return offers.filter(({ ownerDeviceId }) => ownerDeviceId !== deviceId)
}
