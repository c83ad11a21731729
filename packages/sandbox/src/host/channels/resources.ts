import { type ChannelGroup, serve } from './channel.ts'

/** Collections that the computer adds to the phone's home. This one has none yet. */
export const resourceChannels: ChannelGroup = () => [
  serve('tamber:remote-resources:manifest', () => ({ collections: [] })),
]
