/*
 * Keeps, for each phone link, the topics it follows and the capabilities it has named. Subscribing
 * adds to the topics already there, and unsubscribing removes only those named.
 */
import { DL_SUBSCRIBE_CHANNEL, DL_UNSUBSCRIBE_CHANNEL } from 'tamber-shared/channels'
import { fields, texts } from '../arguments.ts'
import type { ChannelGroup } from '../channel.ts'

export const linkChannels: ChannelGroup = () => ({
  [DL_SUBSCRIBE_CHANNEL]: ([request], link) => {
    const { topics, capabilities } = fields(request)
    for (const topic of texts(topics, 'topics')) link.topics.add(topic)
    // A new list replaces the old one; a request without capabilities leaves them as they are.
    if (capabilities !== undefined) link.capabilities = texts(capabilities, 'capabilities')
    return { ok: true }
  },
  [DL_UNSUBSCRIBE_CHANNEL]: ([request], link) => {
    for (const topic of texts(fields(request).topics, 'topics')) link.topics.delete(topic)
    return { ok: true }
  },
})
