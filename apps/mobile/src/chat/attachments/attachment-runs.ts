import type { BotGroupAttachment } from 'tamber-shared/bot-groups/chat-data'
import type { MessageAttachment } from '@/sessions/presentation/messages/message-payload'

export type BotGroupAttachmentRun =
  | { kind: 'pending'; attachment: BotGroupAttachment }
  | { kind: 'ready'; display: 'image' | 'file'; attachments: BotGroupAttachment[] }

const isPicture = ({ category, url }: BotGroupAttachment): boolean => category === 'image' && Boolean(url)

/** An attachment as the conversation's strip draws it. Its path names it: that is what comes back when it is opened. */
export function botGroupAttachmentForDisplay(attachment: BotGroupAttachment): MessageAttachment {
  const { id, name, mimeType, url } = attachment
  const type = mimeType && { mimeType }
  if (!isPicture(attachment)) return { kind: 'file', name, path: id, ...type, previewable: false }
  return { kind: 'image', name, uri: url ?? '', ...type, previewable: /^(?:https?:|data:image\/)/i.test(url ?? '') }
}

/** Neighbours of one kind stand together; each that is not ready stands alone. */
export function botGroupAttachmentRuns(attachments: readonly BotGroupAttachment[]): BotGroupAttachmentRun[] {
  const runs: BotGroupAttachmentRun[] = []
  for (const attachment of attachments) {
    if (attachment.state) {
      runs.push({ kind: 'pending', attachment })
      continue
    }
    const display = isPicture(attachment) ? 'image' : 'file'
    const last = runs.at(-1)
    if (last?.kind === 'ready' && last.display === display) last.attachments.push(attachment)
    else runs.push({ kind: 'ready', display, attachments: [attachment] })
  }
  return runs
}
