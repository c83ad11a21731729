/*
 * Sets up the context in which a message's Markdown is drawn and, where allowed, splits the text
 * into plain and interactive segments. Plain ones go to the base renderer, rich ones to the answer
 * component with a key for their state. Without a rich segment the text is drawn whole. The
 * options reach the parts below through the context, not as props.
 */
import { useContext, useId, useMemo } from 'react'
import { View } from 'react-native'
import { splitRichAnswer } from 'tamber-shared/conversation/rich-answer-segments'
import { spacing } from '@/theme/tokens'
import type { MessageContentLayout } from '../../message-content-layout'
import { ChatFilePathContext } from '../../rich-text/links/chat-file-path-context'
import { RichAnswer } from '../rich-answer/rich-answer'
import { MarkdownBodyBase } from './markdown-body-base'
import { MarkdownContext, type MarkdownFacts } from './markdown-context'

interface MarkdownBodyProps {
  text: string
  layout: MessageContentLayout
  streaming?: boolean
  selectable?: boolean
  /** Draws interactive answers; only for what an agent wrote. */
  renderRichAnswers?: boolean
  /** What the values chosen in such answers are remembered by. */
  richStateKey?: string
  /**
   * Also names the state of interactive answers when richStateKey is not given.
   */
  markdownImageCacheKey?: string
  publicMediaOnly?: boolean
  renderPlainText?: MarkdownFacts['renderPlainText']
  opensLinks?: boolean
  onOpenPayload?: MarkdownFacts['onOpenPayload']
  onOpenSessionLink?: MarkdownFacts['onOpenSessionLink']
}

/** The text of a message, as its writer meant it. */
export function MarkdownBody(props: MarkdownBodyProps) {
  const { text, layout, streaming = false, selectable = true, publicMediaOnly = false } = props
  const { renderRichAnswers, onOpenPayload, onOpenSessionLink, markdownImageCacheKey: imageCacheKey } = props
  const { renderPlainText, opensLinks } = props
  const ownId = useId()
  const files = useContext(ChatFilePathContext)
  // Without permission the list stays empty, and the text takes the plain way below.
  const segments = useMemo(() => (renderRichAnswers ? splitRichAnswer(text) : []), [renderRichAnswers, text])
  // Kept the same object while no option changes, or each reader of the context would be drawn
  // again. A new option has to be added to both the object and the list of dependencies.
  const facts = useMemo<MarkdownFacts>(
    () => ({
      ...{ layout, streaming, selectable, publicMediaOnly, imageCacheKey },
      ...{ onOpenPayload, onOpenSessionLink, renderPlainText, opensLinks },
    }),
    [
      layout,
      streaming,
      selectable,
      publicMediaOnly,
      imageCacheKey,
      onOpenPayload,
      onOpenSessionLink,
      renderPlainText,
      opensLinks,
    ],
  )
  // The same facts for segments that are complete while the message as a whole still streams.
  const settled = useMemo(() => ({ ...facts, streaming: false }), [facts])
  // Device, session and name come before the segment's key, joined by colons, so equal segments in
  // different conversations do not share their values. The component's own id is the last resort
  // for a name.
  const place = [files?.deviceId ?? '', files?.sessionId ?? '', props.richStateKey ?? imageCacheKey ?? ownId]
  // Once streaming is over, a rich segment counts as complete even if its end was never written.
  return (
    <MarkdownContext value={facts}>
      {segments.some(({ kind }) => kind === 'rich') ? (
        <View style={{ gap: spacing.lg }}>
          {segments.map(({ kind, key, source, complete }) =>
            kind === 'rich' ? (
              <RichAnswer
                key={key}
                source={source}
                complete={complete || !streaming}
                stateKey={[...place, key].join(':')}
              />
            ) : (
              // What stands above an answer that is being written has come to its end.
              <MarkdownContext key={key} value={complete ? settled : facts}>
                <MarkdownBodyBase text={source} />
              </MarkdownContext>
            ),
          )}
        </View>
      ) : (
        <MarkdownBodyBase text={text} />
      )}
    </MarkdownContext>
  )
}
