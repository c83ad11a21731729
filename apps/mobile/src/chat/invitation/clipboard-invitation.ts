/*
 * Looks at the clipboard when the hook becomes active and whenever the app comes to the front, and
 * hands a copied invitation link on as an intent. A check gives way to any intent that exists or
 * arrives meanwhile. Links already seen, from here or from an intent, are remembered and not
 * offered again.
 */
import { useEffect, useRef } from 'react'
import { isMobileAuthOwnerCurrent, type MobileAuthOwner } from '@/auth/auth-owner'
import {
  getChatInviteIntent,
  getChatInviteSequence,
  parseChatInviteLink,
  receiveChatInviteLink,
  subscribeChatInviteIntent,
} from '@/invitations/chat-invite'
import { appState } from '@/platform/device/app-state'
import { clipboard } from '@/platform/device/clipboard'

const MAX_TEXT = 8_192

/** Offers an invitation that the user copied elsewhere, each link once while the app runs. */
export function useClipboardChatInvite(active: boolean, owner: MobileAuthOwner): void {
  // Lives outside the effect, so a change of account doesn't bring back links already offered.
  const offered = useRef(new Set<string>())
  useEffect(() => {
    if (!active) return
    const known = offered.current
    let isOver = false
    let isChecking = false
    /** Raised whenever the app goes to the back: what was read before then is not offered any more. */
    let departures = 0
    const isLive = () => !isOver && isMobileAuthOwnerCurrent(owner)
    const isInFront = () => appState.get() === 'active'
    const remember = () => {
      const { link, manualLink } = getChatInviteIntent() ?? {}
      for (const one of [link, manualLink]) if (one) known.add(one)
    }
    async function check(): Promise<void> {
      if (!isLive() || isChecking || !isInFront() || getChatInviteIntent()) return
      isChecking = true
      const [left, sequence] = [departures, getChatInviteSequence()]
      // Asked again after each wait: the account, the app's stay in front and the intent sequence
      // must be as they were at the start.
      const isSame = () => isLive() && left === departures && sequence === getChatInviteSequence()
      try {
        const text = (await clipboard.hasText()) && isSame() ? await clipboard.getText() : ''
        const link = text.length <= MAX_TEXT ? parseChatInviteLink(text.trim()) : null
        if (link && isSame() && isInFront() && !getChatInviteIntent() && !known.has(link)) {
          known.add(link)
          receiveChatInviteLink(link)
        }
      } catch {
        // Whoever wants to join can still open the link.
      }
      isChecking = false
      // The app left during this check. If it has also come back, the check due then was turned
      // away by isChecking, so it is made up for here.
      if (left !== departures) void check()
    }
    remember()
    const stops = [
      subscribeChatInviteIntent(remember),
      appState.subscribe(() => {
        if (isInFront()) void check()
        else departures++
      }),
    ]
    void check()
    return () => {
      isOver = true
      for (const stop of stops) stop()
    }
  }, [active, owner])
}
