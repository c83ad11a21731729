import { useEffect } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useLoginHandoff } from '@/auth/login/login-handoff-provider'

/** Tells the splash whether the service addresses are known. */
export function EndpointHandoffBridge({ status }: { status: string }) {
  const { dispatch } = useLoginHandoff()
  useEffect(() => dispatch({ type: 'endpoint', status }), [dispatch, status])
  return null
}

/** Tells the splash whether somebody is signed in. */
export function AuthHandoffBridge() {
  const { initialized, isAuthenticated } = useAuth()
  const { dispatch } = useLoginHandoff()
  useEffect(() => {
    if (initialized) dispatch({ type: 'auth-init', authenticated: isAuthenticated })
  }, [initialized, isAuthenticated, dispatch])
  return null
}
