/*
 * Null tells callers that there is no phone clipboard to share.
 */
import type { RemotePresentation } from './remote-presentation-types'

export const remotePresentation: RemotePresentation | null = null
