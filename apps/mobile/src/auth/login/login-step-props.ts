import type { ConsentGate } from './consent-gate'
import type { LoginAction } from './flow/login-flow'

/** What each step of the sign-in works with. */
export interface LoginStepProps {
  dispatch: (action: LoginAction) => void
  consent: ConsentGate
  isBusy: boolean
  /** What went wrong with the last request, in words. */
  error: string | null
  clearError: () => void
}
