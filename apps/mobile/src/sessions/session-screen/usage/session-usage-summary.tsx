/*
 * Draws the card that sums up a task's usage: its cost, the model and account behind it, what the
 * account still allows, and how full the agent's memory is. All figures come in through the usage
 * record; nothing is requested here. Each of them can be still loading, failed or known, and much
 * of the code picks the right words for these cases. The account and memory helpers are exported
 * because the detailed view uses the same wording.
 */
import { RotateCcw } from 'lucide-react-native'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { appTexts } from '@/labels/presentation-text'
import { quotaLevelColor } from '@/models/marks/quota-bar'
import type { AccountUsageRow } from '@/models/usage/account-usage'
import { accountUsageRows } from '@/models/usage/account-usage-rows'
import { summarizeContextUsage } from '@/models/usage/context-usage'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import type { RemoteSession } from '../../store/remote-session'
import { costParts, costText, taskCosts } from './task-cost'
import type { TaskUsage } from './use-task-usage'

interface SummaryProps {
  session: RemoteSession
  usage: TaskUsage
  /** The model's name, as people know it. */
  model: string
  onPress: () => void
}

/** The task's costs and limits at a glance; a press tells what they consist of. */
export function SessionUsageSummary({ session, usage, model, onPress }: SummaryProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const text = (key: string) => t(`session.menu.usage.${key}`)
  // The costs come from the breakdown when it has rows, and otherwise from the session's own
  // amounts and the estimate. A sum can therefore be known before the breakdown is read.
  const costs = taskCosts(session, usage)
  // An undefined breakdown means that no answer has come yet, whereas an empty one is an answer. A
  // failed estimate ends the waiting as well, or the card would say that it is reading for good.
  const isRead = usage.costBreakdown !== undefined || usage.estimateFailed
  // Costs without entries give an empty string, hence || and not ??. A known sum wins over the
  // state of the reading. Without one, no answer yet gives 'reading', a failed estimate gives
  // 'unknown', and an empty breakdown without a failure gives 'noCost'.
  const cost = costText(costs) || text(!isRead ? 'reading' : usage.estimateFailed ? 'unknown' : 'noCost')
  // Null unless the breakdown has rows in the 'additional' category; the two partial sums are then
  // left out and the memory figure stands alone.
  const parts = costParts(costs, usage)
  // Two hooks are called inside this markup, for the account name and the memory text. They have
  // to stay outside the conditional parts, so that each render calls them in the same order.
  return (
    <View style={styles.card}>
      <Touchable
        accessibilityLabel={`${text('cost')}: ${cost}`}
        onPress={onPress}
        style={styles.entry}
        testID="session.menu.usage"
      >
        <View style={styles.heading}>
          <Text style={styles.title}>{text('cost')}</Text>
          <Text style={styles.cost} testID="session.menu.cost">
            {cost}
          </Text>
          <Chevron direction="right" />
        </View>
        <Text numberOfLines={1} style={styles.caption}>
          {[model, useAccountName(usage)].filter(Boolean).join(' · ')}
        </Text>
      </Touchable>
      <AccountRows usage={usage} />
      <View style={styles.metrics}>
        {parts ? (
          <>
            <Metric label={t('message.usageCost.conversation')} value={costText(parts.conversation)} />
            <Metric label={t('message.usageCost.additional')} value={costText(parts.additional)} />
          </>
        ) : null}
        <Metric label={text('memory')} value={useMemoryText(usage)} testID="session.menu.memory" />
      </View>
    </View>
  )
}

/** Whose account the task draws on, and under which plan. */
export function useAccountName({ account, providerName }: TaskUsage): string {
  const { t } = useTranslation()
  // An empty name is meant to be tested by the caller: the card drops it from its caption, and the
  // detailed view puts a general label in its place.
  if (!account) return ''
  if (account.source === 'api' || account.source === 'unavailable') return providerName
  // A plan 'plus' becomes 'Plus' and follows the source after a dot. A missing or empty plan is
  // filtered out below, so no dot is left hanging.
  const plan = account.plan && account.plan.charAt(0).toUpperCase() + account.plan.slice(1)
  return [t(`session.menu.usage.source.${account.source}`), plan].filter(Boolean).join(' · ')
}

export function useMemoryText({ contextUsage, contextLoading }: TaskUsage): string {
  const { t } = useTranslation()
  // Known figures win over the loading flag, so a new read does not replace them with 'reading'.
  if (contextUsage) return summarizeContextUsage(contextUsage, appTexts).detail
  return t(`session.menu.usage.${contextLoading ? 'reading' : 'unknown'}`)
}

/** What the account still allows, or why nobody can say. */
export function AccountRows({ usage }: { usage: TaskUsage }) {
  const { t, language } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { account, accountFailed, loading } = usage
  const rows = accountUsageRows(account, t, language)
  const note = (key: string) => <Text style={styles.note}>{t(`session.menu.usage.${key}`)}</Text>
  // Without rows, one note tells why. An account paid by use has no quota to show. 'reading' needs
  // all three: no account yet, a read under way and no failure. Everything else, such as an
  // account that came without rows, is 'accountUnavailable'.
  if (rows.length === 0) {
    if (account?.source === 'api') return note('byUse')
    return note(!account && loading && !accountFailed ? 'reading' : 'accountUnavailable')
  }
  // Rows are matched to the account's windows by position. With two windows, the row at index 2
  // finds none and gets no reset icon. If the last read failed, the rows stay and a note below
  // says so.
  return (
    <View style={styles.rows} testID="session.menu.quotas">
      {rows.map((row, index) => (
        // The windows come first, and are named after their resets: two may have the same name.
        // biome-ignore lint/suspicious/noArrayIndexKey: a row has no state of its own
        <AccountRow key={index} {...row} resets={(account?.windows[index]?.resetsAt ?? null) !== null} />
      ))}
      {accountFailed ? note('accountFailed') : null}
    </View>
  )
}

function AccountRow({ label, value, level, resets }: AccountUsageRow & { resets: boolean }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // A normal level takes the plain text colour; just the others borrow the colours of the quota
  // bar.
  const color = level === 'normal' ? colors.textPrimary : quotaLevelColor(level, colors)
  return (
    <View style={styles.row}>
      {resets ? (
        <RotateCcw size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textSecondary} aria-hidden />
      ) : null}
      <Text numberOfLines={1} style={styles.label}>
        {label}
      </Text>
      <Text style={[styles.value, { color }]}>{value}</Text>
    </View>
  )
}

function Metric({ label, value, testID }: { label: string; value: string; testID?: string }) {
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.metric}>
      <Text style={styles.caption}>{label}</Text>
      <Text style={styles.metricValue} testID={testID}>
        {value}
      </Text>
    </View>
  )
}

/**
 * The closing 'as const' keeps values such as 'row' and 'center' as literals, which the style
 * types require; as plain strings they would not fit. Tabular figures have equal widths, so
 * amounts don't shift sideways as their digits change.
 */
const createStyles = (colors: Palette) =>
  ({
    card: {
      marginTop: spacing.lg,
      minHeight: 44,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radius.container,
      padding: spacing.lg,
      gap: spacing.md,
    },
    entry: { minHeight: 44, justifyContent: 'center' },
    heading: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    title: { ...textStyles.body, fontWeight: fontWeight.medium, color: colors.textPrimary, flexShrink: 1 },
    cost: { ...textStyles.body, marginLeft: 'auto', color: colors.textPrimary, fontVariant: ['tabular-nums'] },
    caption: { ...textStyles.footnote, color: colors.textSecondary },
    rows: { gap: spacing.xs, paddingTop: spacing.xs },
    row: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    label: { ...textStyles.bodySmall, color: colors.textSecondary, flexShrink: 1 },
    value: { ...textStyles.bodySmall, marginLeft: 'auto', fontVariant: ['tabular-nums'] },
    note: { ...textStyles.footnote, color: colors.textSecondary },
    metrics: {
      flexDirection: 'row',
      flexWrap: 'wrap',
      gap: spacing.md,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      paddingTop: spacing.md,
    },
    metric: { minWidth: 100, flexGrow: 1 },
    metricValue: { ...textStyles.bodySmall, color: colors.textPrimary, fontVariant: ['tabular-nums'] },
  }) as const
