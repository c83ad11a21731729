/*
 * Delivers a picture again by finding the tool result that mentions it and writing that message
 * anew with the picture's address.
 */
import { HOST } from 'tamber-shared/channels'
import { unknownId } from '../refusal.ts'
import { text } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

/** Pictures that an agent made, and that did not reach the conversation. */
export const pictureChannels: ChannelGroup = ({ store, sessions, blobs }) => [
  serve(HOST.retryImageDelivery, ([imageId]) => {
    const id = text(imageId, 'imageId', 64)
    // The quotes around the id keep a short id from matching the beginning of a longer one.
    const row = store.messagesOfRole('tool_result').find(({ content }) => String(content).includes(`"id":"${id}"`))
    if (!row || !blobs.has(`${id}.svg`)) throw unknownId('picture')
    const { sessionId, clientId, role, createdAt, toolUseId } = row
    const content = JSON.stringify({ kind: 'generation', zqt_image_url: blobs.addressOf(`${id}.svg`) })
    // Keeps the row's id, role and time; only the content is new.
    sessions.writeAlone(sessionId, { id: row.id, clientId, role, createdAt, toolUseId: toolUseId ?? '', content })
  }),
]
