import { useEffect } from 'react'
import { useChatClient } from '@/chat/client/use-chat-client'
import { followWhileOpen } from '@/chat/feed/follow-while-open'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { awaitArrival } from './arrival'
import { companionMoves, homeReaderOf, tellWhereItLives } from './where-it-lives'

/** Tells how a move ended that was cut off: by the network for too long, or because the app was closed. */
export function CompanionMovesBridge(): null {
  const account = useChatClient()
  const link = useDeviceLinkOperations()
  useEffect(() => {
    if (!account.enabled) return
    const settle = () =>
      companionMoves().settle(
        homeReaderOf(account),
        (move, home) => {
          if (account.current()) tellWhereItLives(account, move, home)
        },
        (move) => {
          if (account.current()) void awaitArrival(link, move)
        },
      )
    return followWhileOpen(() => {
      void settle().catch(() => undefined)
      return () => undefined
    })
  }, [account, link])
  return null
}
