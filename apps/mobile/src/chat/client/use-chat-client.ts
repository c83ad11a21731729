/*
 * Keeps one chat account open in module state, so that components calling the hook for the same
 * owner share it.
 */
import { useLayoutEffect, useMemo } from 'react'
import { useAuth } from '@/auth/auth-context'
import { getActiveMobileSessionRealm } from '@/auth/session-realm'
import { type ChatAccount, type ChatAuth, openChatAccount } from './chat-account'

export type ChatClientHandle = ChatAccount

let opened: ChatAccount | null = null
let session: ChatAuth | null = null
const currentSession = (): ChatAuth => session as ChatAuth

function accountFor(owner: string, userId: string): ChatAccount {
  // Opened anew when the user, generation or realm differs, or when the account says it is no
  // longer current.
  if (opened?.owner !== owner || !opened.current()) opened = openChatAccount(owner, userId, currentSession)
  return opened
}

/** The chat service for who is signed in: the same record for everybody who asks, until that changes. */
export function useChatClient(): ChatClientHandle {
  const auth = useAuth()
  const userId = auth.user?.id ?? ''
  const owner = [userId, auth.accountGeneration, getActiveMobileSessionRealm()].join(':')
  // The first render needs a session before the layout effect has run.
  session ??= auth
  useLayoutEffect(() => {
    session = auth
  }, [auth])
  return useMemo(() => accountFor(owner, userId), [owner, userId])
}
