/*
 * Cuts a question into segments and picks a form for each by its href: plain text without one, a
 * pressable link for a web address, a path chip for everything else.
 */
import { useContext, useMemo } from 'react'
import { openUrl } from '@/platform/device/links'
import { Text } from '@/ui/text/text'
import { splitQuestionReferences } from '../../conversation/requests/question-references'
import { ChatFilePathContext } from '../../rich-text/links/chat-file-path-context'
import { classifyChatPathLinkTarget } from '../../rich-text/links/chat-path-links'
import { ChatPathChipSpan } from './chat-path-chip-span'

const underlined = { textDecorationLine: 'underline' } as const

/** The plain text of a question, in which web pages and files can be opened. */
export function QuestionReferenceText({ text }: { text: string }) {
  const files = useContext(ChatFilePathContext)
  const segments = useMemo(() => splitQuestionReferences(text), [text])
  // A segment carries the words to show and, where it refers to something, an href. The files
  // context goes into the key, so another device or folder mounts the segment afresh.
  return segments.map(({ text: shown, href }, index) => {
    // The place in the text is what tells equal words apart.
    const key = [index, files?.deviceId, files?.workdir, href].join('\n')
    if (href === undefined) return <Text key={key}>{shown}</Text>
    if (!/^https?:\/\//i.test(href))
      return (
        <ChatPathChipSpan
          key={key}
          candidate={classifyChatPathLinkTarget(href)}
          chipStyle={underlined}
          display={shown}
        />
      )
    return (
      <Text
        key={key}
        accessibilityRole="link"
        onPress={(event) => {
          // Otherwise the press would also reach whatever pressable surrounds the question.
          event.stopPropagation()
          openUrl(href).catch(() => undefined)
        }}
        style={underlined}
      >
        {shown}
      </Text>
    )
  })
}
