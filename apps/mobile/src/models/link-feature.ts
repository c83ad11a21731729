/*
 * Routes each pushed change of a session's model preference, with its source, to
 * applySessionModelPrefPush.
 */
import type { LinkFeature } from '@/device-link/link-features'
import { applySessionModelPrefPush } from './choices/session-model-mirror'

export const modelsOfComputers: LinkFeature = {
  pushes: {
    'tamber:session-model-pref:changed': { to: ({ source, data }) => applySessionModelPrefPush(source, data) },
  },
}
