/*
 * Draws a row with an icon, looked up by the node's `name` in a fixed table, and an optional title
 * and text beside it. Icon, title and text are each left out when there is nothing to show for
 * them.
 */
import {
  Calendar,
  ChartColumn,
  Check,
  Clock,
  Coffee,
  Folder,
  Image,
  Info,
  type LucideIcon,
  Mail,
  MapPin,
  Star,
  Users,
} from 'lucide-react-native'
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { richString } from '../../rich-text/rich-answers/rich-answer-values'
import type { RichNodeProps } from './rich-document-context'

/**
 * A Map answers just to the names put into it, while a plain object would also find inherited ones
 * such as 'constructor'.
 */
const ICONS = new Map<string, LucideIcon>([
  ['mail', Mail],
  ['calendar', Calendar],
  ['folder', Folder],
  ['chart', ChartColumn],
  ['check', Check],
  ['info', Info],
  ['clock', Clock],
  ['location', MapPin],
  ['coffee', Coffee],
  ['image', Image],
  ['users', Users],
  ['star', Star],
])

export function AnswerIcon({ node }: RichNodeProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // A name outside the table gives undefined; the row then starts with its text.
  const Icon = ICONS.get(richString(node, 'name'))
  const [label, text] = [richString(node, 'label'), richString(node, 'text')]
  return (
    <View style={styles.row}>
      {Icon ? <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} /> : null}
      <View style={styles.body}>
        {label ? <Text style={styles.title}>{label}</Text> : null}
        {text ? <Text style={styles.text}>{text}</Text> : null}
      </View>
    </View>
  )
}

/**
 * The body takes the width that the icon leaves, and all of it when there is no icon.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { flexDirection: 'row', gap: spacing.md },
    body: { flex: 1, minWidth: 0, gap: spacing.xs },
    title: { ...textStyles.body, fontWeight: fontWeight.medium, color: colors.textPrimary },
    text: { ...textStyles.bodySmall, color: colors.textSecondary },
  }) as const
