/*
 * Turns the raw learning receipts of a reply into pressable lines below it. botLearningRows checks
 * and merges them first, so at most one line for each kind arrives here and unreadable entries are
 * gone. The kind of a line then decides its icon, its wording and the settings page that it opens.
 */
import { BookOpen, Brain } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { botLearningRows } from './learning-receipts'

interface FooterProps {
  /** As the reply's metadata has them. */
  receipts: unknown
  /** "memory" or "capabilities". */
  onOpenSettings?(page: string): void
}

/** What the companion has learned with this answer, and the way to where it can be corrected. */
export function CompanionLearningFooter({ receipts, onOpenSettings }: FooterProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const rows = botLearningRows(receipts)
  // Without rows not even the container is drawn, so an answer that taught nothing takes up no
  // room.
  if (rows.length === 0) return null
  return (
    <View testID="message.learningFooter">
      {rows.map(({ kind, title, action }) => {
        const isMemory = kind === 'memory'
        const Icon = isMemory ? Brain : BookOpen
        // Only skills tell new from changed: a skill row with 'updated' reads
        // message.learning.skillUpdated, while a memory row reads message.learning.memory either
        // way.
        const text = isMemory ? 'memory' : action === 'created' ? 'skillCreated' : 'skillUpdated'
        // The kind is enough as a key because botLearningRows never returns the same kind twice.
        return (
          <Touchable
            key={kind}
            onPress={() => onOpenSettings?.(isMemory ? 'memory' : 'capabilities')}
            style={styles.row}
          >
            <Icon size={iconSize.xs} strokeWidth={iconStroke.thin} color={colors.textTertiary} />
            <Text style={styles.text}>{t(`message.learning.${text}`, { title })}</Text>
          </Touchable>
        )
      })}
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    row: {
      flexDirection: 'row',
      alignItems: 'center',
      alignSelf: 'flex-start',
      gap: spacing.xs,
      minHeight: 44,
      maxWidth: '86%',
    },
    text: { ...textStyles.footnote, flexShrink: 1, color: colors.textTertiary, textDecorationLine: 'underline' },
  }) as const
