import { parseRemoteResourceRef, type RemoteResourceRef } from 'tamber-shared/remote-resource-requests'
import { asRecord, readFitting } from '@/lib/read-record'
import { readWholeRemoteText } from './remote-actions'
import type { RemoteText } from './remote-text'

/** The resources to which an action leads, such as the one that it has made. */
export const resourcesLedTo = (effects: unknown): RemoteResourceRef[] =>
  readFitting(effects, (value) => {
    const effect = asRecord(value)
    const target = asRecord(effect?.target)
    return effect?.kind === 'navigate' && target?.kind === 'resource' ? parseRemoteResourceRef(target.ref) : null
  })

/** What the computer says to the user about an action; null when it says nothing. */
export const toastOf = (effects: unknown): RemoteText | null =>
  readFitting(effects, (value) => {
    const effect = asRecord(value)
    return effect?.kind === 'toast' ? readWholeRemoteText(effect.message) : null
  })[0] ?? null
