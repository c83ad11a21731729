/*
 * Draws a plan as a card: a head with its status, a row for each step, then the switch or note on
 * continuing, and the buttons to start or dismiss while it is still proposed. Commands leave
 * through the callbacks in the props, and `pending` comes back to lock the controls while one is
 * on its way. The only state kept here is which step has its details open in the sheet. Without a
 * plan, the card shows the fallback text and a note instead.
 */
import { ListChecks, MessagesSquare } from 'lucide-react-native'
import { useState } from 'react'
import { StyleSheet, View } from 'react-native'
import type { BotGroupMember, BotGroupPlan } from 'tamber-shared/bot-groups/chat-data'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { Text } from '@/ui/text/text'
import { CompanionCardActions, CompanionCardButton } from '../cards/companion-card-actions'
import type { IdentityFor } from '../faces/group-identities'
import { type EditStep, PlanStepRow } from './step-row'
import { RunningDot, shownStepState } from './step-status'

interface PlanCardProps {
  /** Missing when the group has no record of it any more. */
  plan: BotGroupPlan | undefined
  /** What the message says for those who can't draw plans. */
  fallback: string
  members: readonly BotGroupMember[]
  identityFor: IdentityFor
  deviceId: string
  /**
   * While false, the switch and both buttons are disabled.
   */
  online: boolean
  /** The user may start, dismiss and change it. */
  actionable: boolean
  reassignable: boolean
  /** The command that is on its way. */
  pending: string | null
  runningSince?: number | null
  /**
   * Keyed by the position of a step; each row is handed only its own entry.
   */
  doneAt?: ReadonlyMap<number, number>
  onStart(): void
  onDismiss(): void
  onEditStep: EditStep
  /**
   * Without this callback the switch is left out, even if the plan allows the setting.
   */
  onAutoContinueChange?: (autoContinue: boolean) => void
}

/**
 * These statuses serve as their own translation keys, so a new entry needs a text of the same name
 * under `groupChat.plan`.
 */
const FINAL_NOTES = ['superseded', 'dismissed', 'stopped']

/** What the bots of a group are going to do, are doing or have done, step by step. */
export function BotGroupPlanCard(props: PlanCardProps) {
  const { plan, fallback, online, actionable, pending, identityFor } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // `of` ties the position to the plan, revision and device it was opened for, since a position
  // alone could point to a different step later.
  const [shown, setShown] = useState<{ of: string; position: number } | null>(null)
  // The hooks stay above this return because React needs them called in the same order whether or
  // not there is a plan.
  if (!plan)
    return (
      <View style={styles.card} testID="botGroup.plan">
        {fallback ? (
          <Text selectable style={styles.title}>
            {fallback}
          </Text>
        ) : null}
        <Text style={styles.note}>{t('groupChat.plan.missing')}</Text>
      </View>
    )
  const { status, steps, autoContinue } = plan
  const isTalk = plan.kind === 'talk'
  // Any command on its way locks all controls; its name only decides which button looks busy.
  const isBusy = pending !== null
  const of = `${plan.id}:${plan.revision}:${props.deviceId}`
  // If step 2 was opened at revision 3 and revision 4 arrives, the keys differ, `details` becomes
  // undefined and the sheet closes without an effect to reset it.
  const details = shown?.of === of ? steps.find(({ position }) => position === shown.position) : undefined
  // Also gates the note below, which appears only when the switch is not shown and the plan is no
  // talk.
  const mayStart = actionable && status === 'proposed'
  const Icon = isTalk ? MessagesSquare : ListChecks
  // Rows receive the card's own props first; `plan` and `doneAt` come after the spread, so the
  // plan known to exist and the time of the single step replace the card's values.
  return (
    <View style={styles.card} testID="botGroup.plan">
      <View style={styles.head} testID={status === 'proposed' ? 'botGroup.plan.proposed' : undefined}>
        {status === 'running' ? (
          <RunningDot testID="botGroup.plan.alive" />
        ) : (
          <Icon size={iconSize.glyph} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
        )}
        <Text numberOfLines={1} style={styles.title}>
          {t(`groupChat.plan.${isTalk ? 'talkEyebrow' : 'eyebrow'}`, { count: steps.length })}
        </Text>
        <PlanStatus plan={plan} />
      </View>
      {steps.map((step) => (
        <PlanStepRow
          key={step.position}
          {...props}
          plan={plan}
          step={step}
          isBusy={isBusy}
          doneAt={props.doneAt?.get(step.position)}
          onShowDetails={() => setShown({ of, position: step.position })}
        />
      ))}
      {plan.canSetAutoContinue && autoContinue !== undefined && props.onAutoContinueChange ? (
        <View style={styles.auto}>
          <Text style={styles.autoLabel}>{t('groupChat.plan.autoContinue')}</Text>
          <NativeSwitch
            accessibilityLabel={t('groupChat.plan.autoContinue')}
            disabled={isBusy || !online}
            onValueChange={props.onAutoContinueChange}
            seedColor={colors.inputCaret}
            testID="botGroup.plan.autoContinue"
            value={autoContinue}
          />
        </View>
      ) : mayStart && !isTalk ? (
        <Text style={styles.note}>{t(`groupChat.plan.${autoContinue ? 'autoNote' : 'pauseNote'}`)}</Text>
      ) : null}
      {mayStart ? (
        <CompanionCardActions>
          <CompanionCardButton
            label={t('groupChat.plan.dismiss')}
            busy={pending === 'dismiss'}
            disabled={isBusy || !online}
            onPress={props.onDismiss}
            testID="botGroup.plan.dismiss"
          />
          <CompanionCardButton
            primary
            label={t('groupChat.plan.start')}
            busy={pending === 'start'}
            disabled={isBusy || !online}
            onPress={props.onStart}
            testID="botGroup.plan.start"
          />
        </CompanionCardActions>
      ) : null}
      <CompanionSheet
        visible={details !== undefined}
        title={t('interaction.companion.details')}
        onClose={() => setShown(null)}
        testID="botGroup.plan.stepDetails"
      >
        <Text selectable style={styles.title}>
          {details ? identityFor(details.botId, details.botName).name : ''}
        </Text>
        <Text selectable style={styles.details}>
          {details?.task ?? ''}
        </Text>
      </CompanionSheet>
    </View>
  )
}

/**
 * Words the progress at the end of the head. A proposed plan gets none, as nothing has begun.
 */
function PlanStatus({ plan }: { plan: BotGroupPlan }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { status, steps, currentStep } = plan
  if (status === 'proposed') return null
  // May be undefined when no step has that position, so the uses below have to allow for it.
  const current = steps.find(({ position }) => position === currentStep)
  // The order of the cases matters. Final statuses come first, then 'done'; a waiting plan tells a
  // failed current step from a mere wait. Whatever remains counts as running, unless the current
  // step is still queued.
  const key = FINAL_NOTES.includes(status)
    ? status
    : status === 'done'
      ? 'allDone'
      : status === 'waiting'
        ? current?.status === 'failed'
          ? 'stepFailed'
          : 'queueWaiting'
        : current && shownStepState(plan, current) === 'queued'
          ? 'stepQueued'
          : 'progressRunning'
  // Positions count from 0 and the text from 1: position 1 in a plan of 4 steps gives current 2
  // and total 4. Without a current step, it gives current 1.
  return (
    <Text
      numberOfLines={1}
      style={styles.status}
      testID={FINAL_NOTES.includes(status) ? 'botGroup.plan.finalNote' : `botGroup.plan.${status}`}
    >
      {t(`groupChat.plan.${key}`, { current: (current?.position ?? 0) + 1, total: steps.length })}
    </Text>
  )
}

/**
 * `as const` keeps values such as 'row' as literal types, which the style props demand; as plain
 * strings they would not type-check. In the head, the title may shrink while the status fills the
 * remaining width.
 */
const createStyles = (colors: Palette) =>
  ({
    card: {
      alignSelf: 'stretch',
      padding: spacing.lg,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    head: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, marginBottom: spacing.xs },
    title: { ...textStyles.bodySmall, flexShrink: 1, fontWeight: fontWeight.medium, color: colors.textPrimary },
    status: { ...textStyles.footnote, flex: 1, textAlign: 'right', color: colors.textSecondary },
    note: { ...textStyles.footnote, color: colors.textSecondary, marginTop: spacing.xs },
    auto: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, marginTop: spacing.sm },
    autoLabel: { ...textStyles.bodySmall, flex: 1, color: colors.textPrimary },
    details: { ...textStyles.bodyRelaxed, color: colors.textPrimary, paddingVertical: spacing.md },
  }) as const
