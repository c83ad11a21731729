/*
 * Lists what drops an account's model data: the favorites and the session mirrors.
 */
import type { AccountFeature } from '@/auth/account-features'
import { clearSessionMirrors } from './choices/session-model-mirror'
import { clearFavorites } from './favorites/device-favorites'

export const modelsOfAccount: AccountFeature = { forget: [clearFavorites, clearSessionMirrors] }
