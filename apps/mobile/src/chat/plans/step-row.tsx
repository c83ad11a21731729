/*
 * Draws one plan step as a row and decides what a tap on it does. When the step can be edited, the
 * tap opens a menu whose option ids come back to `choose`, which turns them into `onEditStep`
 * calls; otherwise the tap shows the details. The row changes no plan itself: commands go to the
 * parent, and the new state returns through the props. Its own state is a clock that ticks while
 * the step runs. The visible state and the spoken label both derive from `shownStepState`, so they
 * agree.
 */
import { useEffect, useState } from 'react'
import { View } from 'react-native'
import type { BotGroupMember, BotGroupPlan, BotGroupPlanStep } from 'tamber-shared/bot-groups/chat-data'
import { formatPresentationTime } from '@/i18n/presentation-localizer'
import { useTranslation } from '@/i18n/use-translation'
import { every } from '@/lib/clock'
import { formatLocalizedSeconds } from '@/sessions/conversation-view/localized-duration'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { BOT_GROUP_STEP_AVATAR_SIZE, BotGroupAvatar } from '../faces/bot-group-avatar'
import type { IdentityFor } from '../faces/group-identities'
import { BotGroupMenu, type BotGroupMenuSection } from '../menu/bot-group-menu'
import { isActiveBotGroupMember } from '../records/membership'
import { canSkipBotGroupPlanStep } from './plan-rules'
import { StepStatusMark, shownStepState } from './step-status'

/**
 * The row passes `botId` along with 'reassign' and leaves it out for the other two actions.
 */
export type EditStep = (step: BotGroupPlanStep, action: 'remove' | 'reassign' | 'skip', botId?: string) => void

interface StepRowProps {
  plan: BotGroupPlan
  step: BotGroupPlanStep
  members: readonly BotGroupMember[]
  identityFor: IdentityFor
  deviceId: string
  online: boolean
  /**
   * Opens full editing of a plan that is no talk: every step can be given to another bot, and
   * removal appears in the menu.
   */
  actionable: boolean
  /**
   * The narrower right: it opens the menu for pending and failed steps, without removal.
   */
  reassignable: boolean
  /** A command is on its way. */
  isBusy: boolean
  /**
   * Both times are in epoch milliseconds. Missing, null and zero values show no time.
   */
  runningSince?: number | null
  doneAt?: number
  onEditStep: EditStep
  onShowDetails(): void
}

/**
 * In a plan with one of these statuses a step is announced by its number, and the row shows
 * neither a mark nor a time.
 */
const UNSTARTED = ['proposed', 'superseded', 'dismissed']
const REMOVE = 'remove-step'

/** One step: who does it, what it is, and how far it has come. */
export function PlanStepRow(props: StepRowProps) {
  const { plan, step, identityFor, online, actionable, reassignable, isBusy, onEditStep, onShowDetails } = props
  const { t } = useTranslation()
  const { name } = identityFor(step.botId, step.botName)
  const state = shownStepState(plan, step)
  // Positions start at zero, so the step at position 0 is announced as "1".
  const label = UNSTARTED.includes(plan.status) ? String(step.position + 1) : t(stepLabelKey(plan, state))
  const face = {
    accessibilityLabel: [label, name, step.task].filter(Boolean).join(', '),
    testID: 'botGroup.plan.step',
  }
  const content = <StepRowContent {...props} />
  const canSkip = canSkipBotGroupPlanStep(plan, step)
  const isOpenStep = step.status === 'pending' || step.status === 'failed'
  // For a talk the skip rule alone decides, and `actionable` and `reassignable` have no say. Being
  // offline closes the menu for both kinds.
  const isEditable = online && (plan.kind === 'talk' ? canSkip : actionable || (reassignable && isOpenStep))
  if (!isEditable)
    return (
      <Touchable {...face} accessibilityHint={t('interaction.companion.details')} onPress={onShowDetails}>
        {content}
      </Touchable>
    )
  // Member options carry the prefix `member:`, which keeps a bot's id from clashing with
  // 'details', 'skip' or the removal id. `member:b2` reassigns to `b2`; choosing the bot that
  // already has the step does nothing.
  const choose = (id: string) => {
    if (id === 'details') onShowDetails()
    else if (id === 'skip') onEditStep(step, 'skip')
    else if (id === REMOVE) onEditStep(step, 'remove')
    else if (id !== `member:${step.botId}`) onEditStep(step, 'reassign', id.slice('member:'.length))
  }
  // The key contains the plan's revision, so React mounts a fresh menu after each revision and
  // drops an open one built from older steps.
  return (
    <BotGroupMenu
      key={`${plan.id}:${plan.revision}:${step.position}`}
      title={t('groupChat.plan.stepMenuTitle')}
      accessibilityLabel={face.accessibilityLabel}
      disabled={isBusy}
      sections={stepMenu(props, t)}
      onSelect={choose}
      testID={`botGroup.plan.stepMenu.${step.position}`}
    >
      {(open) => (
        <Touchable
          {...face}
          accessibilityHint={t(`groupChat.plan.${actionable ? 'editStepHint' : 'reassignStepHint'}`)}
          disabled={isBusy}
          onPress={open}
        >
          {content}
        </Touchable>
      )}
    </BotGroupMenu>
  )
}

function stepMenu(props: StepRowProps, t: ReturnType<typeof useTranslation>['t']): BotGroupMenuSection[] {
  const { plan, step, members, identityFor, actionable } = props
  const details = { id: 'details', options: [{ id: 'details', title: t('interaction.companion.details') }] }
  // Skipping is offered without a further test because `PlanStepRow` opens this menu for a talk
  // just when `canSkipBotGroupPlanStep` agrees.
  if (plan.kind === 'talk')
    return [details, { id: 'skip', options: [{ id: 'skip', title: t('groupChat.plan.skipTurn') }] }]
  // A plan keeps at least one step: with a single one left, removal stays visible but disabled,
  // and a subtitle gives the reason.
  const isOnly = plan.steps.length <= 1
  // A member without an `actorKind` counts as a bot; those of another kind can't be given a step.
  const candidates = members.filter(
    (member) => isActiveBotGroupMember(member) && (member.actorKind === undefined || member.actorKind === 'bot'),
  )
  return [
    details,
    {
      id: 'members',
      title: t('groupChat.plan.stepMenuTitle'),
      options: candidates.map(({ botId, name }) => ({
        id: `member:${botId}`,
        title: identityFor(botId, name).name,
        selected: botId === step.botId,
      })),
    },
    ...(actionable
      ? [
          {
            id: 'remove',
            options: [
              {
                ...{ id: REMOVE, title: t('groupChat.plan.removeStep'), destructive: true, disabled: isOnly },
                ...(isOnly && { subtitle: t('groupChat.plan.keepOneStep') }),
              },
            ],
          },
        ]
      : []),
  ]
}

/** What a state is called; turns of speaking have words of their own. */
function stepLabelKey({ kind }: BotGroupPlan, state: string): string {
  // These two must come first, since 'done' and 'running' are also in the general list below and
  // would get the wording of ordinary steps.
  if (kind === 'talk' && state === 'done') return 'groupChat.plan.stepSpoken'
  if (kind === 'talk' && state === 'running') return 'groupChat.plan.stepExecuting'
  const known = ['running', 'queued', 'done', 'failed', 'skipped', 'stopped']
  // States outside the list, 'pending' among them, share one label, so no translation key is built
  // from an unexpected state.
  if (!known.includes(state)) return `groupChat.plan.${kind === 'talk' ? 'talkPending' : 'stepPending'}`
  // The key is put together from the state: 'failed' gives `groupChat.plan.stepFailed`. A new
  // entry in `known` needs a translation under the matching key.
  return `groupChat.plan.step${state.charAt(0).toUpperCase()}${state.slice(1)}`
}

/**
 * Counts the time since a moment, refreshed once a second. Null starts no timer and gives no text,
 * so the hook can be called unconditionally, as React requires.
 */
function useSeconds(since: number | null): string {
  const [now, setNow] = useState(Date.now)
  // What `every` returns is handed to React as the cleanup, which runs when `since` changes or the
  // row goes away.
  useEffect(() => (since === null ? undefined : every(1_000, () => setNow(Date.now()))), [since])
  return since === null ? '' : formatLocalizedSeconds((now - since) / 1_000)
}

function StepRowContent(props: StepRowProps) {
  const { plan, step, identityFor, deviceId, online, runningSince, doneAt } = props
  const styles = useThemedStyles(createStyles)
  const { t, language } = useTranslation()
  const identity = identityFor(step.botId, step.botName)
  const state = shownStepState(plan, step)
  // A proposed plan is not dimmed, though it shows no marks either.
  const isMuted = plan.status === 'superseded' || plan.status === 'dismissed'
  const isStarted = !UNSTARTED.includes(plan.status)
  // Plan and step must both run. A step still marked running in a waiting plan gets no ticking
  // clock and no emphasis.
  const isRunningNow = plan.status === 'running' && state === 'running'
  const elapsed = useSeconds(isRunningNow && runningSince && runningSince > 0 ? runningSince : null)
  const finished =
    step.status === 'done' && doneAt && doneAt > 0 ? formatPresentationTime(new Date(doneAt), language) : ''
  // The running time takes precedence; the time of completion shows when no clock is running.
  const time = elapsed || finished
  // In a running plan the mark alone tells done, running and pending apart, while queued, failed,
  // skipped and stopped are spelled out. Once the plan no longer runs, every state gets its words.
  const speaksForItself = plan.status === 'running' && ['done', 'running', 'pending'].includes(state)
  const label = isStarted && !speaksForItself ? t(stepLabelKey(plan, state)) : ''
  return (
    <View style={[styles.row, isMuted && { opacity: 0.5 }]}>
      <BotGroupAvatar identity={identity} size={BOT_GROUP_STEP_AVATAR_SIZE} deviceId={deviceId} online={online} />
      <View style={styles.texts}>
        <View style={styles.line}>
          <Text numberOfLines={1} style={styles.name}>
            {identity.name}
          </Text>
          {isStarted ? (
            <>
              <StepStatusMark state={state} isNews={plan.status !== 'done'} />
              <Text numberOfLines={1} style={styles.status}>
                {[label, time].filter(Boolean).join(' · ')}
              </Text>
            </>
          ) : null}
        </View>
        <Text numberOfLines={2} style={[styles.task, isRunningNow && styles.current]}>
          {step.task}
        </Text>
      </View>
    </View>
  )
}

/**
 * `tabular-nums` gives all digits the same width, so the line does not jitter as the seconds tick.
 * The name may shrink and the status may not, so a long name is cut before the time is.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { flexDirection: 'row', gap: spacing.md, paddingVertical: spacing.sm, minHeight: 44 },
    texts: { flex: 1, minWidth: 0 },
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    name: { ...textStyles.footnote, flexShrink: 1, fontWeight: fontWeight.medium, color: colors.textSecondary },
    status: { ...textStyles.caption, flexShrink: 0, color: colors.textSecondary, fontVariant: ['tabular-nums'] },
    task: { ...textStyles.bodySmall, color: colors.textPrimary },
    current: { fontWeight: fontWeight.medium },
  }) as const
