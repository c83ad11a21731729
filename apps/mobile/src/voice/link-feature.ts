/*
 * Hands each dictionary snapshot that arrives on its channel to the dictionary cache, together
 * with the source that sent it.
 */
import { DEVICE_LINK_VOICE_DICTIONARY_SNAPSHOT_CHANNEL } from 'tamber-shared/voice'
import type { LinkFeature } from '@/device-link/link-features'
import { applyMobileVoiceDictionarySnapshot } from './dictionary/dictionary-cache'

export const voiceOfComputers: LinkFeature = {
  pushes: {
    [DEVICE_LINK_VOICE_DICTIONARY_SNAPSHOT_CHANNEL]: {
      to: ({ source, data }) => applyMobileVoiceDictionarySnapshot(source, data),
    },
  },
}
