/*
 * Draws a conversation as a card of mails that open and close, with pills in place of the mails
 * that are left out. The thread keeps the ids that were revealed and works out its rows from them
 * at every rendering; a row keeps for itself whether it is expanded and what it has loaded. The
 * opened mail comes with its content, while another one is read only when its row is first
 * expanded.
 */
import { useEffect, useReducer, useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { FetchMailPicture } from '@/plugins/mail/use-mail-pictures'
import { usePluginFormStyles } from '@/plugins/plugin-form-styles'
import { spacing } from '@/theme/tokens'
import { ActionPill } from '@/ui/buttons/choice-buttons'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { MailContent } from './mail-content'
import type { MailMessage, MailSummary } from './mail-message'
import { MailSender } from './mail-sender'
import { mailThreadRows } from './mail-thread-rows'
import type { ReadThreadMail } from './use-linked-mail'

interface ThreadMailProps {
  opened: MailMessage
  read: ReadThreadMail
  fetchPicture: FetchMailPicture
}
interface MailThreadProps extends ThreadMailProps {
  /** How far below the thread's beginning the opened mail stands. */
  onSelectedLayout: (y: number) => void
}

/** The opened mail among those it belongs to. */
export function MailThread({ onSelectedLayout, ...props }: MailThreadProps) {
  const { t } = useTranslation()
  const styles = usePluginFormStyles()
  const { opened, fetchPicture } = props
  // Ids are only ever added here, so a gap that was opened does not close again while the thread
  // stays mounted.
  const [revealed, setRevealed] = useState<ReadonlySet<string>>(new Set())
  const { conversation, messageId } = opened
  // A mail that stands alone has no row to collapse, and onSelectedLayout is not called for it.
  if (conversation.length === 1) {
    return (
      <View style={styles.card}>
        <MailSender date={opened.date} from={opened.from} photos={opened.participantPhotos} />
        <MailContent fetchPicture={fetchPicture} mail={opened} />
      </View>
    )
  }
  return (
    <View style={styles.card}>
      {mailThreadRows(conversation, messageId, revealed).map((row) => {
        if (row.type === 'gap') {
          const ids = row.hidden.map((one) => one.messageId)
          return (
            <ActionPill
              key={`gap-${ids[0]}`}
              label={t('plugins.mailReader.showMessages', { count: ids.length })}
              onPress={() => setRevealed((known) => new Set([...known, ...ids]))}
            />
          )
        }
        const isOpened = row.summary.messageId === messageId
        return (
          <View
            key={row.summary.messageId}
            onLayout={isOpened ? ({ nativeEvent }) => onSelectedLayout(nativeEvent.layout.y) : undefined}
          >
            <ThreadMessage {...props} initial={isOpened ? opened : null} summary={row.summary} />
          </View>
        )
      })}
    </View>
  )
}

interface ThreadMessageProps extends ThreadMailProps {
  summary: MailSummary
  initial: MailMessage | null
}

function ThreadMessage({ summary, initial, opened, read, fetchPicture }: ThreadMessageProps) {
  const { t } = useTranslation()
  const styles = usePluginFormStyles()
  // The initial mail counts only when the row mounts: the opened one starts expanded and loaded,
  // the others collapsed and empty.
  const [isExpanded, setExpanded] = useState(initial !== null)
  const [loaded, setLoaded] = useState(initial)
  const [hasFailed, setFailed] = useState(false)
  const [attempt, retry] = useReducer((count: number) => count + 1, 0)
  const { url, messageId } = summary
  const { accountId } = opened
  // Turns false as soon as a mail is loaded, so collapsing and expanding it later does not read it
  // again. After a failure it stays true while expanded, and only a new attempt or another
  // expanding starts a reading.
  const isWanted = isExpanded && !loaded

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt reads anew
  useEffect(() => {
    if (!isWanted) return
    let isCurrent = true
    setFailed(false)
    const show = (mail: MailMessage | null) => {
      if (!isCurrent) return
      // An answer for another account or another mail is treated like no answer, and the row
      // offers to retry.
      if (mail?.accountId === accountId && mail.messageId === messageId) setLoaded(mail)
      else setFailed(true)
    }
    // A rejected reading ends as null, and so in the same failed state as an empty answer.
    read(url).then(show, () => show(null))
    // Collapsing the row while it loads also ends up here: the late answer is dropped, and the
    // next expanding reads anew.
    return () => {
      isCurrent = false
    }
  }, [isWanted, url, messageId, accountId, read, attempt])

  // Sender and date come from the summary until the mail itself is there.
  const { from, date } = loaded ?? summary
  const label = t(`plugins.mailReader.${isExpanded ? 'collapseMessage' : 'expandMessage'}`, { from })
  return (
    <View style={{ gap: spacing.sm }}>
      <Touchable
        accessibilityLabel={label}
        accessibilityState={{ expanded: isExpanded }}
        onPress={() => setExpanded(!isExpanded)}
        testID="mailPreview.threadRow"
      >
        <MailSender
          date={date}
          from={from}
          photos={loaded?.participantPhotos}
          snippet={isExpanded ? undefined : summary.snippet || summary.subject}
        />
      </Touchable>
      {!isExpanded ? null : loaded ? (
        <MailContent fetchPicture={fetchPicture} mail={loaded} />
      ) : (
        <View style={styles.actions}>
          <Text style={styles.hint}>{t(`plugins.mailReader.${hasFailed ? 'failed' : 'loading'}`)}</Text>
          {hasFailed ? <ActionPill label={t('plugins.mailReader.retry')} onPress={retry} /> : null}
        </View>
      )}
    </View>
  )
}
