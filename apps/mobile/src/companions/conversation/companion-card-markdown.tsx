/*
 * Draws text that another companion wrote with the conversation's own markdown renderer, rich
 * blocks included, so that links and payloads in it open as they do in any message.
 */
import { useMemo } from 'react'
import { MarkdownBody } from '@/sessions/conversation-view/markdown/markdown-body'
import type { MessageRowActions } from '@/sessions/conversation-view/row-actions'
import { buildMessageContentLayout } from '@/sessions/message-content-layout'

interface CardMarkdownProps {
  text: string
  /**
   * Names both the image cache and the rich state, so each text needs a key of its own.
   */
  cacheKey: string
  actions: Pick<MessageRowActions, 'screenWidth' | 'onOpenPayload' | 'onOpenSessionLink'>
}

/** A companion answers another one as it would answer a person. */
export function CompanionCardMarkdown({ text, cacheKey, actions }: CardMarkdownProps) {
  const { screenWidth } = actions
  // Only the width goes into the layout, so MarkdownBody gets the same object until the width
  // changes.
  const layout = useMemo(() => buildMessageContentLayout({ screenWidth }), [screenWidth])
  return (
    <MarkdownBody
      renderRichAnswers
      layout={layout}
      markdownImageCacheKey={cacheKey}
      onOpenPayload={actions.onOpenPayload}
      onOpenSessionLink={actions.onOpenSessionLink}
      richStateKey={cacheKey}
      text={text}
    />
  )
}
