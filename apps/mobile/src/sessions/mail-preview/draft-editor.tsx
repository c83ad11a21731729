/*
 * Draws the card by which a mail's draft can be edited, or a line of text while there is none. The
 * plugin's result is followed by its call id, the block with the card's actions is picked out of
 * it and parsed, and the parsed card goes to the shared card component. The same `retry` serves
 * the button after a failure and the card's own rereading.
 */
import { useMemo } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { parsePluginCardData } from '@/plugins/cards/card-data'
import { PluginCardActions } from '@/plugins/cards/plugin-card-actions'
import type { FetchMailPicture } from '@/plugins/mail/use-mail-pictures'
import { usePluginFormStyles } from '@/plugins/plugin-form-styles'
import { CARD_ACTIONS } from '@/plugins/results/followed-card'
import { usePluginResultCard } from '@/plugins/results/use-plugin-result-card'
import { ActionPill } from '@/ui/buttons/choice-buttons'
import { Text } from '@/ui/text/text'
import type { MailPlace } from './read-linked-mail'

interface DraftEditorProps extends MailPlace {
  callId: string
  fetchPicture: FetchMailPicture
}

/** The answer that is being written to the mail. */
export function DraftEditor({ deviceId, sessionId, callId, fetchPicture }: DraftEditorProps) {
  const { t } = useTranslation()
  const styles = usePluginFormStyles()
  // The call that is shown comes back from the hook under its own id, and the card below acts on
  // that one, not on the `callId` passed in.
  const { blocks, error, hidden, retry, callId: shownId } = usePluginResultCard(deviceId, sessionId, callId, true)
  const card = useMemo(
    () => parsePluginCardData(blocks?.find(({ primitive }) => primitive === CARD_ACTIONS)?.data),
    [blocks],
  )
  if (card && shownId && !hidden) {
    // As the key too, `shownId` mounts a fresh card when the shown call changes, so no state of
    // the former one is carried over.
    const place = { deviceId, sessionId, callId: shownId }
    return <PluginCardActions {...place} key={shownId} card={card} fetchPicture={fetchPicture} reread={retry} />
  }
  // A hidden result counts as failed even if its card could be parsed. Without an error and
  // without a card, the text says that it is loading.
  const hasFailed = error || hidden
  return (
    <View style={styles.actions}>
      <Text style={styles.hint}>{t(`plugins.mailReader.${hasFailed ? 'failed' : 'loading'}`)}</Text>
      {hasFailed ? <ActionPill label={t('plugins.mailReader.retry')} onPress={retry} /> : null}
    </View>
  )
}
