import { companionDress } from '@/companions/conversation/companion-dress'
import { dressCompanionSessions } from '@/sessions/session-screen/dress/session-dress'

// Read with the first conversation: the home screen needs neither.
dressCompanionSessions(companionDress)

export { SessionScreen } from '@/sessions/session-screen/session-screen'
