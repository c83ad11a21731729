/*
 * Keeps a delivery of outgoing chat messages going for the current account while the component is
 * mounted, and draws nothing. Store changes and a steady timer ask for a run, while a change of
 * app state or network first lifts the waits between retries.
 */
import { useEffect } from 'react'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { every } from '@/lib/clock'
import { appState } from '@/platform/device/app-state'
import { networkState } from '@/platform/network/network-state'
import { mobileDurableOutbox } from '@/sessions/outbox/records/mobile-outbox'
import { useChatClient } from '../client/use-chat-client'
import { forgetChatRoom } from '../forget-room'
import { createChatOutboxDelivery } from './chat-delivery'
import { isRoomWatched } from './watched-rooms'

const INTERVAL_MS = 5_000

/** Brings messages into their groups, whichever screen is open. */
export function ChatOutboxBridge() {
  const account = useChatClient()
  useEffect(() => {
    if (!account.enabled) return
    const { accountKey } = getMobileAuthOwner()
    let isActive = true
    const delivery = createChatOutboxDelivery({
      ...{ store: mobileDurableOutbox, client: account.client },
      // Turns false on cleanup, so a delivery still under way fails its next ownership check
      // instead of writing on for an account that has been replaced.
      current: () => isActive && account.current() && mobileDurableOutbox.getAccountId() === accountKey,
      canRun: () => appState.get() === 'active',
      accessLost: (roomId) => forgetChatRoom(account, roomId, true),
      isShown: isRoomWatched,
    })
    // A failed run is dropped here because the timer asks for another one anyway.
    const run = () => void delivery.run().catch(() => undefined)
    const wake = () => {
      delivery.endPauses()
      run()
    }
    const stops = [
      mobileDurableOutbox.subscribe(run),
      every(INTERVAL_MS, run),
      appState.subscribe(wake),
      networkState.subscribe(wake),
    ]
    run()
    return () => {
      isActive = false
      for (const stop of stops) stop()
    }
  }, [account])
  return null
}
