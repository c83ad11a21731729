import type { AuthClientOptions } from '../service/auth-api'

/** Scripted answers of the auth service for demonstrations. They are not part of this build, which always asks the real one. */
export const ZEPHYN_LOGIN_FIXTURE_SENTINEL = ''
export const LOGIN_SCENARIO_TOKENS: readonly string[] = Object.freeze([])
export const LOGIN_SCENARIO_ERROR_ENDPOINTS: readonly string[] = Object.freeze([])
export const LOGIN_SCENARIO_ERROR_CODES: readonly string[] = Object.freeze([])

export function resolveLoginScenarioFetch(_input: {
  devModeActive: boolean
  scenario: string | null
  region: string
}): AuthClientOptions['fetch'] | null {
  return null
}

function excluded(): never {
  throw new Error('login scenario fixtures are excluded from production builds')
}
export const parseLoginScenario = excluded
export const createScenarioFetch = excluded
export const createMalformedResponseFetch = excluded
