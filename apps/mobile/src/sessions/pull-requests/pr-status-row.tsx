/*
 * Draws a pull request's standing as a wrapping row of small parts. With a status,
 * prStatusItemKeys picks the items and this component adds icon, colour and translated words.
 * Without one, the slot's fallback words stand behind attention dots, and with no fallback either
 * nothing is drawn.
 */
import { Check, CircleDashed, type LucideIcon, MessageSquare, X } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { PrStatusSlot } from '@/plugins/cards/card-data'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { StatusDot } from '@/ui/notices/status-dot'
import { Text } from '@/ui/text/text'
import { prStatusItemKeys } from './pr-status-items'

const ICONS: Record<string, LucideIcon> = {
  checksFailed: X,
  checksPending: CircleDashed,
  checksPassed: Check,
  threadsNone: MessageSquare,
}
/**
 * Fills in fields of a pull request that the row does not show. prStatusItemKeys reads none of
 * them, and status is spread after them, so its own values win.
 */
const UNSHOWN = { owner: '', repo: '', title: '', htmlUrl: '', branch: '', prNumber: 0 }
const row = { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: spacing.md } as const
const part = { flexDirection: 'row', alignItems: 'center', gap: spacing.xs } as const

/** How a pull request stands, in a few words. */
export function PrStatusRow({ slot: { status, fallback } }: { slot: PrStatusSlot }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const text = { ...textStyles.footnote, color: colors.textSecondary }
  if (!status) {
    if (fallback.length === 0) return null
    return (
      <View style={row} testID="plugins.card.prStatus">
        {fallback.map((words) => (
          <View key={words} style={part}>
            <StatusDot tone="attention" />
            <Text style={text}>{words}</Text>
          </View>
        ))}
      </View>
    )
  }
  const colorOf = ({ tone, key }: { tone: string; key: string }) => {
    // Open threads carry the tone "wait", which would end in the secondary text colour, so they
    // are picked out by key.
    if (key === 'threadsOpen') return colors.statusAccent
    if (tone === 'bad') return colors.statusError
    // A good tone alone does not earn the done colour: threadsNone is good too, yet stays
    // secondary.
    return key === 'mergeReady' || key === 'merged' || key === 'checksPassed' ? colors.statusDone : colors.textSecondary
  }
  return (
    <View style={row} testID="plugins.card.prStatus">
      {prStatusItemKeys({ ok: true, ...UNSHOWN, ...status }).map((item) => {
        const { key, count } = item
        // Keys without an entry, such as mergeReady, show their words alone.
        const Icon = ICONS[key]
        const color = colorOf(item)
        return (
          <View key={key} style={part}>
            {Icon ? <Icon color={color} size={iconSize.xs} strokeWidth={iconStroke.regular} /> : null}
            <Text style={[text, { color }]}>{t(`plugins.prStatus.${key}`, { count })}</Text>
          </View>
        )
      })}
    </View>
  )
}
