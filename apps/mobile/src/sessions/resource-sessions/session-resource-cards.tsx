/*
 * Draws the cards that belong to the open conversation, and holds back its sending while
 * `isBlocked` is true. `useSessionResourceCards` gives the cards, their freshness and the means to
 * act; the outer component passes that state on whole, so all cards share one `pending`. Each card
 * stands in its own `RowBoundary`, under the key of its collection.
 */
import { useEffect } from 'react'
import { ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { RemoteResourceContent } from '@/resources/read-remote-resource'
import { resolveRemoteText } from '@/resources/remote-text'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { RowBoundary } from '@/ui/notices/row-boundary'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { useSessionScreen } from '../session-screen/session-screen-context'
import { isCardBusy } from './session-cards'
import { useSessionResourceCards } from './use-session-resource-cards'

/** At most this much of the window. */
const HEIGHT = 0.4

/** What the task's computer shows beside the conversation. While it says that it is busy, nothing is sent. */
export function SessionResourceCards() {
  const { place, isHeld } = useSessionScreen()
  const state = useSessionResourceCards(place)
  const styles = useThemedStyles(createStyles)
  // Taken from the hook, so that the limit follows a turned screen: a window 800 high leaves the
  // list at most 320, and the rest scrolls.
  const { height } = useWindowDimensions()
  const { isBlocked } = state
  useEffect(() => {
    isHeld.set(isBlocked)
    // The hold belongs to the screen and would outlast this component, so it is let go when the
    // cards leave.
    return () => isHeld.set(false)
  }, [isHeld, isBlocked])
  // A card with nothing but a title or links is not drawn. The hold above goes by `isBlocked` and
  // not by this list, so it also works when nothing is on screen.
  const cards = state.cards.filter(({ blocks, actions }) => blocks?.length || actions?.length)
  if (cards.length === 0) return null
  return (
    <ScrollView
      contentContainerStyle={styles.list}
      keyboardShouldPersistTaps="handled"
      style={{ flexGrow: 0, maxHeight: height * HEIGHT }}
    >
      {cards.map((card) => (
        <RowBoundary key={card.ref.collectionId} of={card}>
          <ResourceCard card={card} state={state} />
        </RowBoundary>
      ))}
    </ScrollView>
  )
}

interface CardProps {
  card: RemoteResourceContent
  state: ReturnType<typeof useSessionResourceCards>
}

function ResourceCard({ card, state }: CardProps) {
  const styles = useThemedStyles(createStyles)
  const { t, language } = useTranslation()
  // Until the state is fresh, each card shows a spinner, and its links and actions are shut. An
  // action under way anywhere shuts the actions of all cards, but leaves the links open; the
  // spinning button is the one whose id is `pending`.
  const { isFresh, pending, act, openLink } = state
  const labelOf = (text: unknown) => resolveRemoteText(text, language)
  const title = labelOf(card.display.title)
  const text = bodyOf(card, title, labelOf(card.display.subtitle))
  // Only a labelled link to a session becomes a button, and the one marked 'conversation' is left
  // out.
  const links = card.links.filter(
    ({ rel, label, target }) => rel !== 'conversation' && label && target.kind === 'session',
  )
  return (
    <View style={styles.card} testID="session.resourceCard">
      <View style={styles.heading}>
        {isCardBusy(card) || !isFresh ? <Spinner size={iconSize.glyph} /> : null}
        <Text style={styles.title}>{title}</Text>
      </View>
      {isFresh ? null : <Text style={styles.text}>{t('shared.syncing')}</Text>}
      {text ? <Text style={styles.text}>{text}</Text> : null}
      <View style={styles.actions}>
        {links.map((link) => (
          <MainWindowActionButton
            key={JSON.stringify(link.target)}
            density="compact"
            action={{ label: labelOf(link.label), disabled: !isFresh, onPress: () => openLink(link) }}
          />
        ))}
        {card.actions?.map((action) => (
          <MainWindowActionButton
            key={action.id}
            density="compact"
            action={{
              ...{ label: labelOf(action.label), busy: pending === action.id },
              disabled: !isFresh || pending !== null || action.disabled,
              // The promise is not waited for; what the button shows next comes from `pending`.
              onPress: () => void act(card, action),
            }}
          />
        ))}
      </View>
    </View>
  )
}

/** The card's words, without its name a second time. */
function bodyOf({ blocks }: RemoteResourceContent, title: string, subtitle: string): string {
  // The subtitle is used only when there are no blocks; otherwise their texts are joined with a
  // blank line between them.
  const body = blocks?.length ? blocks.map(({ fallbackMarkdown }) => fallbackMarkdown).join('\n\n') : subtitle
  if (body === title) return ''
  // The title goes only when it is a paragraph of its own. With the title 'Build', the text
  // 'Build\n\nAll done' is cut after 5 + 2 characters and leaves 'All done', while 'Build failed'
  // stays whole.
  return body.startsWith(`${title}\n\n`) ? body.slice(title.length + 2) : body
}

const createStyles = (colors: Palette) =>
  ({
    list: { gap: spacing.sm, paddingBottom: spacing.sm },
    card: {
      gap: spacing.sm,
      padding: spacing.md,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radius.container,
    },
    heading: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    title: { ...textStyles.body, flex: 1, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    text: { ...textStyles.bodySmall, color: colors.textSecondary },
    actions: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm },
  }) as const
