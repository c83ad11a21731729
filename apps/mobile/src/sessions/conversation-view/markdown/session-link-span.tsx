/*
 * Renders a link to a session, or to one message in it, as a short labelled span. The presence of
 * messageClientId decides which: a message is looked up among the session's messages and labelled
 * with what it says, a session with its title. Pressing hands the link's url to the opener from
 * the markdown context.
 */
import { useContext, useMemo } from 'react'
import type { StyleProp, TextStyle } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { Text } from '@/ui/text/text'
import {
  mobileSessionMessageDisplayText,
  sentSessionMessageChipLabel,
} from '../../conversation/messages/message-display-text'
import type { SessionDeepLink } from '../../rich-text/links/session-links'
import type { MobileMarkdownLink } from '../../rich-text/markdown/markdown-model'
import { useRemoteSessionMessages, useRemoteSessionTitles } from '../../store/use-session-store'
import { MarkdownContext } from './markdown-context'

interface MarkdownSessionLinkSpanProps {
  base: StyleProp<TextStyle>
  linked: StyleProp<TextStyle>
  inline: MobileMarkdownLink
  session: SessionDeepLink
}

/** A link to another task, or to something said in one. */
export function MarkdownSessionLinkSpan({ base, linked, inline, session }: MarkdownSessionLinkSpanProps) {
  const { t } = useTranslation()
  const facts = useContext(MarkdownContext)
  const { sessionId, messageClientId } = session
  // Titles are asked for only when the link names a session as a whole. The memo keeps the list
  // the same object between renders.
  const titles = useRemoteSessionTitles(
    useMemo(() => (messageClientId ? [] : [sessionId]), [messageClientId, sessionId]),
  )
  // A hook can't be skipped, so a link without a message still makes this call, naming no session.
  const messages = useRemoteSessionMessages(messageClientId ? sessionId : '')
  // The link's id may match either of a row's two ids.
  const message = messageClientId
    ? messages.find((row) => row.clientId === messageClientId || row.id === messageClientId)
    : undefined
  const said = message && mobileSessionMessageDisplayText(message)
  const ownLabel = inline.text.trim()
  // A label that merely repeats the url counts as none: `[Plan](url)` shows "Plan", while a bare
  // url shows the session's title, or the fallback until that is known.
  const label = messageClientId
    ? (said && sentSessionMessageChipLabel(said)) || t('message.renderer.messageChipFallback')
    : (ownLabel && ownLabel !== inline.url ? ownLabel : titles?.[sessionId]) ||
      t('message.renderer.sessionChipFallback')
  // Without an opener the span has no role, no press and no link style.
  const open = facts?.onOpenSessionLink
  return (
    <Text
      accessibilityRole={open ? 'link' : undefined}
      onPress={open && (() => open(inline.url))}
      style={[base, open && linked]}
    >
      {`${messageClientId ? '❝' : '↳'} ${label}`}
    </Text>
  )
}
