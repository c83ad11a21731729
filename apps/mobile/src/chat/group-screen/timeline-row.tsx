/*
 * Picks the view for a timeline row by the kind of its message, and offers the row that follows a
 * waiting plan. Plan views take only the plan's id from the message and look the plan itself up in
 * the group's state, so they change with the group. What the user presses goes out through the
 * screen's runPlanCommand, and the planCommand store tells the views what is pending. Who may
 * steer a plan is decided in one hook that the card and the follow-up share.
 */
import { useMemo } from 'react'
import { View } from 'react-native'
import type { BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { BotGroupRuntimeFailureNotice } from '../cards/runtime-failure-notice'
import { BotGroupPlanCard } from '../plans/plan-card'
import { botGroupPlanFollowUp } from '../plans/plan-rules'
import { BotGroupPlanEndDivider, BotGroupPlanFollowUpRow, LabelledRule } from '../plans/timeline-pieces'
import { chatGroupMembership } from '../records/membership'
import { useGroup, useGroupChat, useGroupScreen } from './group-screen-context'
import { GroupMessageRow } from './message-row'
import type { TimelineRow as Row } from './timeline'

/** One entry of a group's conversation. */
export function TimelineRow({ row }: { row: Row }) {
  const { t } = useTranslation()
  const { message, isThreadRoot } = row
  // Kinds without a case of their own fall to the ordinary message row. Only there does a thread's
  // root get the rule that parts it from its replies.
  switch (message.kind) {
    case 'plan':
      return <PlanRow message={message} />
    case 'plan-end':
      return <PlanEnd planId={message.planId} />
    case 'notice':
      return <NoticeRow row={row} />
    default:
      return (
        <>
          <GroupMessageRow row={row} />
          {isThreadRoot ? <LabelledRule text={t('groupChat.thread.replies')} testID="botGroup.thread.replies" /> : null}
        </>
      )
  }
}

function PlanEnd({ planId }: { planId: string | null }) {
  // A plan that the group does not hold, or a null id, counts as 0 steps.
  const count = useGroup(({ plans }) => plans?.find(({ id }) => id === planId)?.steps.length ?? 0)
  return <BotGroupPlanEndDivider stepCount={count} />
}

/** Whether the user may steer a plan: who asked for it or runs the group. */
const useMaySteer = (planId: string | null) =>
  useGroup((group) => {
    // The plan's own canManage decides when it is set, and a false there is final. Only when it is
    // null or undefined does the group decide: one that is not server-backed lets the user steer,
    // a server-backed one asks for a manager.
    const plan = group.plans?.find(({ id }) => id === planId)
    return plan?.canManage ?? (!group.serverBacked || chatGroupMembership(group).manager)
  })

/** When each step of a plan was done: its result says so. */
function useDoneTimes(planId: string | null): ReadonlyMap<number, number> {
  // Builds pairs of step position and time: a step at position 2 whose result message was created
  // at 5000 gives [[2,5000]], and so a map from 2 to 5000. Steps without a result, or whose result
  // is not among the group's messages, have no entry.
  const text = useGroup(({ plans, messages }) => {
    const steps = plans?.find(({ id }) => id === planId)?.steps ?? []
    const times = steps.flatMap(({ position, resultMessageId }) => {
      const result = resultMessageId && messages.find(({ id }) => id === resultMessageId)
      return result ? [[position, result.createdAt]] : []
    })
    // A string compares by its content, while a new array would differ from the last one at each
    // reading even with the same times.
    return JSON.stringify(times)
  })
  // Parsed again only when the text changes, so the card gets the same map object until a time
  // does.
  return useMemo(() => new Map(JSON.parse(text) as [number, number][]), [text])
}

function PlanRow({ message }: { message: BotGroupMessage }) {
  const { planId } = message
  const { identityFor, place, runPlanCommand, planCommand } = useGroupScreen()
  const online = useGroupChat((chat) => chat.online)
  // May be undefined while the message is already there; the card then still has the message's
  // content as its fallback.
  const plan = useGroup(({ plans }) => plans?.find(({ id }) => id === planId))
  const members = useGroup((group) => group.members)
  const speakers = useGroup(({ round }) => round.speakers)
  const maySteer = useMaySteer(planId)
  const doneAt = useDoneTimes(planId)
  const pending = useStore(planCommand)
  const id = planId ?? ''
  // Steps are matched by their position field, not by their place in the array.
  const current = plan?.steps.find(({ position }) => position === plan.currentStep)
  // Only a speaker busy with a 'step' counts, and only the bot of the current step; the same bot
  // talking for another reason gives no start time.
  const since = speakers.find(({ activity, botId }) => activity === 'step' && botId === current?.botId)?.startedAt
  // Starting needs a 'proposed' plan and reassigning a 'waiting' one, each with the right to
  // steer. An edit names its step by position, adds botId only where one was chosen, and sends
  // executionId only when skipping a step that has one.
  return (
    <BotGroupPlanCard
      {...{ plan, members, identityFor, online, pending, doneAt }}
      fallback={message.content}
      deviceId={place.deviceId}
      actionable={maySteer && plan?.status === 'proposed'}
      reassignable={maySteer && plan?.status === 'waiting'}
      runningSince={since ?? null}
      onStart={() => void runPlanCommand('start', id)}
      onDismiss={() => void runPlanCommand('dismiss', id)}
      onEditStep={(step, action, botId) =>
        void runPlanCommand('edit', id, {
          ...{ action, position: step.position },
          ...(botId && { botId }),
          ...(action === 'skip' && step.executionId && { executionId: step.executionId }),
        })
      }
      onAutoContinueChange={
        maySteer && plan?.canSetAutoContinue
          ? (autoContinue) => void runPlanCommand('auto-continue', id, { autoContinue })
          : undefined
      }
    />
  )
}

/** Below the last message while a plan waits for somebody. */
export function PlanFollowUp({ planId }: { planId: string }) {
  const { identityFor, place, runPlanCommand, planCommand } = useGroupScreen()
  const online = useGroupChat((chat) => chat.online)
  const plan = useGroup(({ plans }) => plans?.find(({ id }) => id === planId))
  const pending = useStore(planCommand)
  const maySteer = useMaySteer(planId)
  const followUp = botGroupPlanFollowUp(plan)
  // Stands after the hooks so that their order holds when a plan starts or stops waiting. The
  // buttons below send commands, so whoever may not steer sees no row at all.
  if (!followUp || !maySteer) return null
  // Ending a plan here sends the same 'dismiss' command as dismissing it on its card.
  return (
    <BotGroupPlanFollowUpRow
      {...{ plan, followUp, identityFor, online, pending }}
      deviceId={place.deviceId}
      onContinue={() => void runPlanCommand('continue', planId)}
      onRetry={() => void runPlanCommand('retry', planId)}
      onEnd={() => void runPlanCommand('dismiss', planId)}
    />
  )
}

function NoticeRow({ row }: { row: Row }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { identityFor } = useGroupScreen()
  const { message } = row
  const { runtimeFailureCode: code, runtimeFailureReason: reason, noticeCode, capabilityNoticeCode } = message
  const { name } = identityFor(message.authorBotId ?? '', message.authorName)
  // The codes are tried in a fixed order: runtime failure, capability notice, notice code, plain
  // content. A message that carries several shows only the first.
  if (code) return <BotGroupRuntimeFailureNotice {...{ code, name, reason }} />
  if (capabilityNoticeCode)
    return <Text style={styles.notice}>{t(`groupChat.notice.capability.${capabilityNoticeCode}`, { name })}</Text>
  // 'member-joined' is the one code whose translation key is spelled differently; others go into
  // the key as they are. An empty authorName also gives way to the name from identityFor.
  const text = noticeCode
    ? t(`groupChat.notice.${noticeCode === 'member-joined' ? 'memberJoined' : noticeCode}`, {
        name: message.authorName || name,
      })
    : message.content
  // A notice with neither a code nor content takes no space in the conversation.
  if (!text) return null
  return (
    <View testID="botGroup.notice">
      <Text style={styles.notice}>{text}</Text>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({ notice: { ...textStyles.footnote, textAlign: 'center', color: colors.textSecondary } }) as const
