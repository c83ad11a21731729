import type { BotGroupAttachment } from 'tamber-shared/bot-groups/chat-data'
import { type ChatMessage, compareChatCursors } from 'tamber-shared/chat-records'
import { chatMessageAttachments, chatMessageText } from '@/chat/records/chat-messages'

/** What the user and their companion said to each other. */
export interface CloudCompanionMessage {
  id: string
  fromCompanion: boolean
  text: string
  attachments: readonly BotGroupAttachment[]
  /** Not a number when the service gave no readable time. */
  createdAt: number
}

/** Oldest first, each message in its latest form. */
export function cloudCompanionMessages(messages: readonly ChatMessage[], actorId: string): CloudCompanionMessage[] {
  const latest = new Map(messages.map((message) => [message.id, message]))
  return [...latest.values()]
    .filter(({ deleted, threadRootId, origin }) => !deleted && !threadRootId && origin !== 'system')
    .map((message) => ({ message, time: Date.parse(message.createdAt) }))
    .sort((a, b) => a.time - b.time || compareChatCursors(a.message.seq, b.message.seq))
    .flatMap(({ message, time }) => {
      const fromCompanion = message.authorId === actorId
      const said = chatMessageText(message)
      const text = (fromCompanion ? stripPrivateImageLinks(said) : said).trim()
      const attachments = chatMessageAttachments(message)
      if (!text && attachments.length === 0) return []
      return { id: message.id, fromCompanion, text, attachments, createdAt: time }
    })
}

const CODE = /(```[\s\S]*?(?:```|$)|`[^`\n]*`)/
const PRIVATE_IMAGE = /!\[[^\]\n]*\]\((?:zephyn-media|zqt-image|zqt-video|file):\/\/[^)\s]*\)/gi

/** Without the pictures that only a desktop can reach. What stands in code is said, not shown. */
export function stripPrivateImageLinks(text: string): string {
  // Split by a pattern with a group, every other part is code.
  const stripped = text
    .split(CODE)
    .map((part, at) => (at % 2 === 0 ? part.replace(PRIVATE_IMAGE, '') : part))
    .join('')
  if (stripped === text) return text
  return stripped.replace(/[ \t]+(?=\n)/g, '').replace(/\n{3,}/g, '\n\n')
}
