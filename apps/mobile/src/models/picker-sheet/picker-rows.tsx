/*
 * Draws the model lines of the picker and the headings above them. A row turns its source and the
 * shared context into display data with buildRow, adds the quota of the account that delivers the
 * model, and hands both the built row and its source back when tapped. It has two touch targets,
 * one to choose the model and one to open its options, which are switched off together. The
 * heading shows a pool's remaining quota as a button that leads to the sources. Nothing here keeps
 * state: what is chosen, busy or left comes in through props.
 */
import { SlidersHorizontal, Star } from 'lucide-react-native'
import { memo, useMemo } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { ChosenMark } from '@/ui/buttons/chosen-mark'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { mobileAgentLabel } from '../agents/agent-names'
import { MobileAgentMark } from '../marks/agent-mark'
import { MobileModelIconMark } from '../marks/provider-mark'
import { quotaLevelColor } from '../marks/quota-bar'
import { ModelSpeedIcon } from '../marks/speed-icon'
import type { PoolQuota, UnifiedPickerRow } from '../unified/picker-types'
import { accountLabel, modelQuotaLabel } from '../unified/quota-texts'
import { buildRow, type RowContext, type RowSource } from '../unified/rows'
import type { QuotaOf } from './source-names'

/**
 * Joins the parts that have something to say; false, null, undefined and empty strings drop out,
 * so no separator is left dangling. With ' · ' as separator, false, 'Work' and undefined give just
 * 'Work', and no usable part at all gives an empty string, which callers treat as nothing to draw.
 */
const listed = (separator: string, ...parts: (string | false | null | undefined)[]) =>
  parts.filter(Boolean).join(separator)

/**
 * The row is memoized on a shallow comparison, so context, quotaOf and both callbacks should keep
 * their identity between renders; a fresh function on each render would redraw all rows while the
 * user types.
 */
export interface ModelRowProps {
  source: RowSource
  context: RowContext
  quotaOf: QuotaOf
  /**
   * Passed in rather than read from the clock here, so that rows drawn together word their quotas
   * for the same moment.
   */
  now: number
  separator?: boolean
  /** It stands under no provider's heading. */
  isAlone?: boolean
  /**
   * A change is under way or the picker is disabled: both buttons stop reacting, though the model
   * itself may well be available.
   */
  busy: boolean
  onSelect: (row: UnifiedPickerRow, source: RowSource) => void
  onOptions: (row: UnifiedPickerRow, source: RowSource) => void
  testID: string
}

/** A model with how it would run, from whom, and what is left there. */
export const ModelRow = memo(function ModelRow(props: ModelRowProps) {
  const { source, context, busy, testID } = props
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // Building is repeated when the source or the context changes, not when just busy or now does.
  const row = useMemo(() => buildRow(source, context), [source, context])
  const { entry, config, selected, remoteDevice, providerMark } = row
  const quota = props.quotaOf(source.catalog.deviceId, entry.providerId)
  // Undefined when the catalog doesn't list the provider; the account's name then has to come from
  // the quota or, failing that, from the provider mark.
  const provider = source.catalog.providers.find(({ id }) => id === entry.providerId)
  // Under its provider's heading a row need not say once more whose account it is.
  const isAlone = row.favorite !== undefined || props.isAlone
  // False under a heading, which listed then drops. The fallback uses || so that an empty account
  // label also gives way to the mark's name. A row with favorite set to false still counts as
  // alone: being undefined is what matters, not being starred.
  const account = isAlone && (accountLabel(quota, provider) || providerMark.name)
  // A model on the computer 'Studio' with account 'Work' and effort 'High' reads 'Studio · Work ·
  // High' when alone, and just 'High' under its provider's heading.
  const subtitle = listed(' · ', isAlone && remoteDevice?.name, account, row.effortLabel)
  const quotaLabel = modelQuotaLabel(quota, entry.modelId, props.now)
  // Both reasons block taps, but they are told apart in disabledStyle: a row that is merely busy
  // passes null there, one that is disabled in itself leaves it undefined.
  const isOff = busy || row.disabled
  // The spoken label names the remote computer and the agent even where the visible subtitle
  // leaves them out, since the heading and the agent's icon aren't part of what is read for this
  // button.
  return (
    <>
      {props.separator ? <View style={styles.separator} /> : null}
      <View style={styles.line}>
        <Touchable
          accessibilityLabel={listed(
            ', ',
            entry.displayName,
            remoteDevice?.name,
            mobileAgentLabel(config.agent),
            subtitle,
            config.fast && t('models.options.fastMode'),
            quotaLabel,
            row.disabledHint,
          )}
          accessibilityState={{ selected }}
          disabled={isOff}
          disabledStyle={row.disabled ? undefined : null}
          onPress={() => props.onSelect(row, source)}
          style={styles.row}
          testID={testID}
        >
          <MobileModelIconMark icon={entry.icon} {...providerMark} remote={remoteDevice !== undefined} />
          <View style={styles.texts}>
            <View style={styles.titleLine}>
              <Text numberOfLines={1} style={styles.title}>
                {entry.displayName}
              </Text>
              {row.costMarks ? <Text style={styles.detail}>{row.costMarks}</Text> : null}
              <MobileAgentMark agentKind={config.agent} />
              {config.fast ? (
                <ModelSpeedIcon mode={config.fast} size={iconSize.sm} color={colors.textSecondary} />
              ) : null}
            </View>
            {subtitle || quotaLabel ? (
              <Text numberOfLines={1} style={styles.detail}>
                {listed(' · ', subtitle, quotaLabel)}
              </Text>
            ) : null}
            {row.disabledHint ? <Text style={styles.detail}>{row.disabledHint}</Text> : null}
          </View>
          {row.favorite ? <Star size={iconSize.md} color={colors.textSecondary} fill={colors.textSecondary} /> : null}
          {selected ? <ChosenMark /> : null}
        </Touchable>
        <Touchable
          accessibilityLabel={t('models.picker.configureAccessibility', { model: entry.displayName })}
          disabled={isOff}
          disabledStyle={row.disabled ? undefined : null}
          onPress={() => props.onOptions(row, source)}
          style={styles.options}
          testID={`${testID}.optionsButton`}
        >
          <SlidersHorizontal size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
        </Touchable>
      </View>
    </>
  )
})

/**
 * Without a quota, or with an empty summary, the heading is plain text and onOpenSources can't be
 * reached from it.
 */
interface GroupHeaderProps {
  title: string
  quota?: PoolQuota
  onOpenSources: () => void
  testID: string
}

/** Whose models follow, and what is left of the accounts behind them. */
export function GroupHeader({ title, quota, onOpenSources, testID }: GroupHeaderProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.header} testID={testID}>
      <Text accessibilityRole="header" numberOfLines={1} style={styles.heading}>
        {title}
      </Text>
      {quota?.summary ? (
        <Touchable
          accessibilityLabel={listed(
            ' · ',
            quota.summary,
            quota.resetSoon && t('models.unified.quotaResetSoon'),
            quota.resetDescription,
          )}
          hitSlop={8}
          onPress={onOpenSources}
          testID={`${testID}.quota`}
        >
          <PoolQuotaText quota={quota} />
        </Touchable>
      ) : null}
    </View>
  )
}

/**
 * Shows the pool's percentage, or its summary where no single figure is known, followed by the
 * next reset. With remaining 40, a reset of 10 at time '2h' and parts 'resets in ' and '', it
 * reads '40% · 10% resets in 2h'.
 */
function PoolQuotaText({ quota: { remaining, summary, reset, resetParts } }: { quota: PoolQuota }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // The reset sentence comes in two pieces around the time, so that the time alone can take the
  // colour of its level wherever a language puts it.
  const [before, after] = resetParts
  return (
    <Text numberOfLines={1} style={styles.quota}>
      {remaining === undefined ? summary : `${remaining}%`}
      {reset ? (
        <>
          {` · ${reset.remaining}% `}
          {before}
          <Text style={{ color: quotaLevelColor(reset.level, colors) }}>{reset.time}</Text>
          {after}
        </>
      ) : null}
    </Text>
  )
}

/**
 * In the title line the name alone may shrink, so a long one is cut while cost marks and icons
 * stay whole. The zero minWidth lets the text column become narrower than its content instead of
 * pushing the star and the chosen mark out.
 */
const createStyles = (colors: Palette) =>
  ({
    separator: { height: StyleSheet.hairlineWidth, marginLeft: 18 + spacing.md, backgroundColor: colors.border },
    line: { flexDirection: 'row', alignItems: 'center' },
    row: {
      flex: 1,
      minHeight: 56,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      paddingVertical: spacing.sm,
    },
    texts: { flex: 1, minWidth: 0 },
    titleLine: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
    title: { ...textStyles.body, color: colors.textPrimary, flexShrink: 1 },
    detail: { ...textStyles.footnote, color: colors.textSecondary },
    options: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' },
    header: {
      flexDirection: 'row',
      alignItems: 'center',
      justifyContent: 'space-between',
      gap: spacing.md,
      paddingTop: spacing.lg,
    },
    heading: {
      ...textStyles.footnote,
      fontWeight: fontWeight.semibold,
      color: colors.textTertiary,
      flexShrink: 1,
    },
    quota: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
