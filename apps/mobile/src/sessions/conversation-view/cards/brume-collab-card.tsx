/*
 * Draws one message between a team's lead and a worker, in one of two forms. With text in the body
 * it becomes a foldable card; with none it is a single bordered row, as there would be nothing to
 * unfold. Icon, title, test id and the button that opens the worker are prepared once and shared
 * by both forms.
 */
import { Bot } from 'lucide-react-native'
import { StyleSheet, View } from 'react-native'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import type { BrumeCard } from '../../presentation/work/brume-cards'
import type { MessageRowActions } from '../row-actions'
import { CollabCardShell } from './collab-card-shell'

interface BrumeCollabCardProps {
  card: BrumeCard
  /**
   * Narrowed to what the card uses, so it can be drawn by callers that hold no full set of row
   * actions.
   */
  actions: Pick<MessageRowActions, 'screenWidth' | 'onOpenTeamWorker'>
  blockKey: string
}

/** What passes between the lead of a team of agents and its workers. */
export function BrumeCollabCard({ card, actions, blockKey }: BrumeCollabCardProps) {
  const { screenWidth, onOpenTeamWorker } = actions
  const { worker } = card
  const { t } = useTranslation()
  const { colors } = useTheme()
  const { accountGeneration } = useAuth()
  const styles = useThemedStyles(createStyles)
  const testID = `message.brumeCard.${card.variant}`
  const icon = <Bot size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
  // Needs both a handler and a worker on the card; otherwise the value is falsy and neither form
  // shows a button.
  const open = onOpenTeamWorker && worker && (
    <Touchable
      accessibilityLabel={t('session.collab.openWorker')}
      onPress={() => onOpenTeamWorker(worker)}
      style={styles.open}
      testID="message.brumeCard.open"
    >
      <Text style={styles.openLabel}>{t('session.collab.openWorker')}</Text>
      <Chevron direction="right" size={iconSize.sm} />
    </Touchable>
  )
  // A body of nothing but spaces or line breaks counts as empty too.
  if (!card.body.trim()) {
    return (
      <View style={styles.header} testID={testID}>
        {icon}
        <Text numberOfLines={1} style={styles.title}>
          {card.title}
        </Text>
        {open}
      </View>
    )
  }
  // The id under which the fold is remembered includes the account generation and the variant, so
  // a change in either starts from a separate state. Encoding the parts as a JSON array keeps
  // their borders clear: "a-b" with "c" cannot turn into the same id as "a" with "b-c".
  return (
    <CollabCardShell
      blockId={`brume-expanded-${JSON.stringify([accountGeneration, blockKey, card.variant])}`}
      leadingIcon={icon}
      title={card.title}
      footer={open}
      screenWidth={screenWidth}
      testID={testID}
    >
      {() => (
        <Text selectable style={styles.body} testID="message.brumeCardBody">
          {card.body}
        </Text>
      )}
    </CollabCardShell>
  )
}

/**
 * In the row form the title takes the free width and pushes the button to the far end; a long
 * title is cut to one line.
 */
const createStyles = (colors: Palette) =>
  ({
    header: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      minHeight: 46,
      paddingHorizontal: spacing.lg,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    title: { ...textStyles.bodySmall, flex: 1, fontWeight: fontWeight.medium, color: colors.textPrimary },
    open: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs, minHeight: 44, paddingHorizontal: spacing.lg },
    openLabel: { ...textStyles.footnote, color: colors.textSecondary },
    body: { ...textStyles.footnote, color: colors.textPrimary },
  }) as const
