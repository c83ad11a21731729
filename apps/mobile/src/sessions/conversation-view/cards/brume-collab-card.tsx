import { Bot } from 'lucide-react-native'
import { StyleSheet, View } from 'react-native'
import { useAuth } from '@/auth/auth-context'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import type { BrumeCard } from '../../presentation/work/brume-cards'
import { CollabCardShell } from './collab-card-shell'

interface BrumeCollabCardProps {
  card: BrumeCard
  screenWidth: number
  blockKey: string
}

/** What passes between the lead of a team of agents and its workers. */
export function BrumeCollabCard({ card, screenWidth, blockKey }: BrumeCollabCardProps) {
  const { colors } = useTheme()
  const { accountGeneration } = useAuth()
  const styles = useThemedStyles(createStyles)
  const testID = `message.brumeCard.${card.variant}`
  const icon = <Bot size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
  if (!card.body.trim()) {
    return (
      <View style={styles.header} testID={testID}>
        {icon}
        <Text numberOfLines={1} style={styles.title}>
          {card.title}
        </Text>
      </View>
    )
  }
  return (
    <CollabCardShell
      blockId={`brume-expanded-${JSON.stringify([accountGeneration, blockKey, card.variant])}`}
      leadingIcon={icon}
      title={card.title}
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
    body: { ...textStyles.footnote, color: colors.textPrimary },
  }) as const
