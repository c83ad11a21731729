/*
 * Keeps the set of topics each phone link listens to. Subscribing also starts what a topic needs:
 * a folder is watched, and a session is marked as seen and its running text sent.
 */
import { DL_SUBSCRIBE_CHANNEL, DL_UNSUBSCRIBE_CHANNEL } from 'tamber-shared/channels'
import { parseFsWatchTopic, parseSessionTopic, SESSION_SYNC_CHANNEL, SESSIONS_TOPIC } from 'tamber-shared/event-topics'
import { CONTROLLER_CAPABILITY_SESSION_TEXT_SNAPSHOT_V1 } from 'tamber-shared/protocol'
import type { PhoneLink } from '../link/phone-link.ts'
import { fields, texts } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

export const subscriptionChannels: ChannelGroup = ({ store, activities, agents, options, watches }) => {
  // Topics that fail this are dropped without a refusal, so the phone must compare the list it
  // gets back.
  const isKnown = (topic: string) => {
    const sessionId = parseSessionTopic(topic)
    return topic === SESSIONS_TOPIC || parseFsWatchTopic(topic) !== null || (!!sessionId && !!store.session(sessionId))
  }
  /** Deltas say only what is new: whoever comes in the middle needs what was said before. */
  const catchUp = (link: PhoneLink, sessionId: string) => {
    const streaming = agents.streamingText(sessionId)
    // Nothing is sent if no text is streaming or the phone can't take a full text in place of a
    // delta.
    if (!streaming || !link.understands(CONTROLLER_CAPABILITY_SESSION_TEXT_SNAPSHOT_V1)) return
    const { persistId, text, createdAt } = streaming
    const event = { type: 'text', data: { text, isFinal: false, isFullText: true, createdAt } }
    link.push(SESSION_SYNC_CHANNEL, { sessionId, event, persistId })
  }
  return [
    serve(DL_SUBSCRIBE_CHANNEL, ([request], link) => {
      const { topics, capabilities } = fields(request)
      const wanted = texts(topics, 'topics').filter(isKnown)
      // Learned before the catch-up is planned, as `catchUp` asks the link what it understands.
      if (capabilities !== undefined) link.learn(texts(capabilities, 'capabilities'))
      for (const topic of wanted) {
        link.topics.add(topic)
        const workdir = parseFsWatchTopic(topic)
        if (workdir) void watches.follow(workdir)
      }
      for (const sessionId of wanted.map(parseSessionTopic)) {
        if (!sessionId) continue
        activities.see(sessionId)
        // Runs after this handler has returned, and reads the text only then, so words that came
        // meanwhile are included.
        options.clock.setTimeout(() => catchUp(link, sessionId), 0)
      }
      // All topics of the link, including those from earlier requests.
      return { topics: [...link.topics] }
    }),
    serve(DL_UNSUBSCRIBE_CHANNEL, ([request], link) => {
      for (const topic of texts(fields(request).topics, 'topics')) link.topics.delete(topic)
      return {}
    }),
  ]
}
