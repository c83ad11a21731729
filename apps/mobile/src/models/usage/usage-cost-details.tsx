/*
 * Draws a list of cost rows in two groups, conversation and additional, each under a heading with
 * its totals. The caller hands the rows in ready-made: undefined shows a loading note, null or an
 * empty list an unavailable one, and the explanation stands below either way. UsageCostDetails
 * splits the rows by category and gives each share to Category, which asks billedBy for the small
 * line under each row. A row of some other category would appear in neither group.
 */
import { View } from 'react-native'
import { type UsageCostRow, usageCostTotals } from 'tamber-shared/conversation/usage-costs'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { GATEWAY_PROVIDER_ID } from '../prices/cost-marks'
import { useModelName } from '../providers/use-model-name'
import { formatSessionUsageMoney } from './usage-money'

/** Missing while they are read; null when nobody can tell. */
export type ShownCostRows = readonly UsageCostRow[] | null | undefined

/** What something cost: by what it was spent on, by model, and by who bills it. */
export function UsageCostDetails({ deviceId = '', rows }: { deviceId?: string; rows: ShownCostRows }) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const text = (key: string) => t(`message.usageCost.${key}`)
  return (
    <View style={styles.details} testID="usageCost.details">
      {rows?.length ? (
        (['conversation', 'additional'] as const).map((category) => (
          <Category
            key={category}
            name={text(category)}
            deviceId={deviceId}
            rows={rows.filter((row) => row.category === category)}
          />
        ))
      ) : (
        <Text style={styles.note}>{text(rows === undefined ? 'loading' : 'unavailable')}</Text>
      )}
      <Text style={styles.note}>{text('explanation')}</Text>
    </View>
  )
}

interface CategoryProps {
  name: string
  deviceId: string
  rows: readonly UsageCostRow[]
}

/**
 * usageCostTotals gives a list of sums, which stand side by side in the heading with " · " between
 * them and are not added up here.
 */
function Category({ name, deviceId, rows }: CategoryProps) {
  const { t } = useTranslation()
  const nameOf = useModelName(deviceId)
  const styles = useThemedStyles(createStyles)
  // Has to stay below the hooks: React needs the same hooks in the same order on each render, also
  // when the rows go from none to some.
  if (rows.length === 0) return null
  return (
    <View style={styles.category}>
      <View style={styles.line}>
        <Text style={styles.heading}>{name}</Text>
        <Text style={[styles.heading, styles.amount]}>
          {usageCostTotals(rows).map(formatSessionUsageMoney).join(' · ')}
        </Text>
      </View>
      {rows.map((row, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two rows may say the same, and none has a state of its own
        <View key={index}>
          <View style={styles.line}>
            <Text numberOfLines={1} style={styles.model}>
              {row.model ? nameOf(null, row.model) : t('message.usageCost.unknownModel')}
            </Text>
            <Text style={[styles.model, styles.amount]}>{formatSessionUsageMoney(row.money)}</Text>
          </View>
          <Text style={styles.note}>{billedBy(row, t)}</Text>
        </View>
      ))}
    </View>
  )
}

/**
 * Joins up to three parts: provider, source, and charged or estimate. Without a providerName, the
 * gateway's id becomes an empty text that the filter drops, so only "source · charged" is left.
 */
function billedBy({ providerId, providerName, billingSource, money }: UsageCostRow, t: (key: string) => string) {
  const source = t(`message.usageCost.source.${billingSource ?? 'unknown'}`)
  // The gateway's id means nothing to people.
  const provider = providerName || (providerId === GATEWAY_PROVIDER_ID ? '' : providerId)
  // Only "actual-cost" reads as charged; any other kind of money is called an estimate.
  const charged = t(`message.usageCost.${money.kind === 'actual-cost' ? 'charged' : 'estimate'}`)
  // A provider whose name equals the translated source is left out, so that the same word does not
  // stand there twice.
  return [provider === source ? '' : provider, source, charged].filter(Boolean).join(' · ')
}

/**
 * The automatic margin pushes amounts to the right edge, and flexShrink lets a long model name
 * give way to them.
 */
const createStyles = (colors: Palette) =>
  ({
    details: { gap: spacing.lg, paddingTop: spacing.md },
    category: { gap: spacing.sm },
    line: { flexDirection: 'row', alignItems: 'baseline', gap: spacing.md },
    heading: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textSecondary },
    amount: { marginLeft: 'auto', fontVariant: ['tabular-nums'] },
    model: { ...textStyles.bodySmall, color: colors.textPrimary, flexShrink: 1 },
    note: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
