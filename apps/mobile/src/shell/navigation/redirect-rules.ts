interface GateInput {
  initialized: boolean
  isAuthenticated: boolean
  segments: readonly string[]
  hasSharedTaskInvitation: boolean
  hasRelayJoinLink: boolean
}

/** These can be looked at before signing in. */
const OPEN_ROUTES = new Set(['(auth)', 'provider-share', 'shared-task', 'relay', 'relay-join', 'chat-invite'])

/** Where the user belongs instead of the present route; null to stay. */
export function resolveGateRedirect(input: GateInput): '/login' | '/shared-session' | '/relay-join' | '/' | null {
  const { isAuthenticated, segments, hasSharedTaskInvitation } = input
  const [first = ''] = segments
  if (!input.initialized) return null
  if (!isAuthenticated) return OPEN_ROUTES.has(first) ? null : '/login'
  if (first === '(auth)') {
    if (hasSharedTaskInvitation) return '/shared-session'
    return input.hasRelayJoinLink ? '/relay-join' : '/'
  }
  // The page that took the invitation leads there itself: a second screen would not know what became of it.
  const isThere = segments.join('/') === 'shared-session' || segments[0] === 'shared-task'
  return hasSharedTaskInvitation && !isThere ? '/shared-session' : null
}
