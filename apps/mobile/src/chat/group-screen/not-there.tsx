/*
 * Fills the screen while a group chat has no conversation to show. The kind of the chat's state
 * picks the view: a placeholder while loading, otherwise an empty state whose words come from that
 * kind, with a reload button for 'error'. For 'missing', Unsent joins the chat's pending messages
 * with the draft stored for this place and offers the whole to copy.
 */
import { useCallback, useEffect, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { composerDocumentProjectedText } from '@/sessions/composer/document/composer-document'
import { readComposerDocumentDraft } from '@/sessions/composer/drafts/mobile-composer-drafts'
import { CopyButton } from '@/sessions/conversation-view/bubble/message-control-button'
import { useCopyText } from '@/sessions/conversation-view/bubble/message-copy'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { MainWindowEmptyState, RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { Text } from '@/ui/text/text'
import { groupDraftScope } from '../composer/bot-group-composer'
import { NativeChromeBackButton } from '../conversation/chat-identity-header'
import type { BotGroupChat } from '../server-group/bot-group-chat'
import type { GroupPlace } from './group-screen-context'

interface NotThereProps {
  chat: BotGroupChat
  place: GroupPlace
  onBack(): void
}

/** In the place of a group that is not there yet, can't be read or is gone. What the user had not sent stays theirs. */
export function GroupNotThere({ chat, place, onBack }: NotThereProps) {
  const { t } = useTranslation()
  // This value is spliced into translation keys and the testID: 'missing' reads
  // groupChat.missing.title and groupChat.missing.copy. A new kind besides 'loading' therefore
  // needs both texts.
  const { kind } = chat.state
  return (
    <View style={{ flex: 1 }}>
      <View style={{ paddingHorizontal: spacing.lg }}>
        <NativeChromeBackButton label={t('shared.back')} onPress={onBack} testID="botGroup.back" />
      </View>
      <View style={{ flex: 1, justifyContent: 'center' }}>
        {kind === 'loading' ? (
          <RemoteListSyncingPlaceholder testID="botGroup.loading" />
        ) : (
          <MainWindowEmptyState
            centered
            title={t(`groupChat.${kind}.title`)}
            copy={t(`groupChat.${kind}.copy`)}
            testID={`botGroup.${kind}`}
          >
            {kind === 'error' ? (
              <MainWindowActionButton action={{ label: t('groupChat.settings.retry'), onPress: chat.reload }} />
            ) : null}
            {kind === 'missing' ? <Unsent chat={chat} place={place} /> : null}
          </MainWindowEmptyState>
        )}
      </View>
    </View>
  )
}

function Unsent({ chat, place }: Pick<NotThereProps, 'chat' | 'place'>) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // The read below depends on this value, so it has to compare equal between renders; a fresh one
  // makes a new callback and reads the draft again.
  const scope = groupDraftScope(place)
  // Blank until the stored draft has been read, so pending messages can show first and the draft
  // joins them later.
  const [draft, setDraft] = useState('')
  const read = useCallback(async () => {
    const document = await readComposerDocumentDraft(scope)
    setDraft(document ? composerDocumentProjectedText(document) : '')
  }, [scope])
  // React takes what an effect returns as its cleanup, so void drops the promise here.
  useEffect(() => void read(), [read])
  // Pending messages come first and the draft last, with an empty line between them. Blank parts
  // drop out: pending 'Hi' and ' ' with the draft 'See you' give 'Hi', an empty line, 'See you'.
  // Trimming serves only the test; parts that stay keep their own spaces.
  const text = [...chat.pending.map(({ content }) => content), draft].filter((part) => part.trim()).join('\n\n')
  const [copyState, copy] = useCopyText(text)
  // Has to stay below the hooks, which React needs in the same order at each render, even when
  // there is nothing to show.
  if (!text) return null
  return (
    <View style={styles.unsent} testID="botGroup.unsent">
      <View style={styles.line}>
        <Text style={styles.label}>{t('groupChat.missing.unsent')}</Text>
        <CopyButton buttonSize={28} iconSize={16} onPress={copy} state={copyState} testID="botGroup.unsent.copy" />
      </View>
      <Text selectable style={styles.text}>
        {text}
      </Text>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    unsent: {
      alignSelf: 'stretch',
      marginTop: spacing.lg,
      padding: spacing.lg,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    line: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
    label: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.textSecondary },
    text: { ...textStyles.body, color: colors.textPrimary },
  }) as const
