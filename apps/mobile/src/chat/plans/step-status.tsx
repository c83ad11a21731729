/*
 * Settles which state a step shows and draws the matching mark. `shownStepState` adds the plan's
 * own stop and the queue to the result of `botGroupPlanStepState`; `StepStatusMark` then maps the
 * state to an icon or to the pulsing dot.
 */
import { CircleAlert, CircleCheck, CircleDashed, CircleMinus } from 'lucide-react-native'
import { useEffect } from 'react'
import Animated, {
  cancelAnimation,
  Easing,
  useAnimatedStyle,
  useSharedValue,
  withRepeat,
  withTiming,
} from 'react-native-reanimated'
import type { BotGroupPlan, BotGroupPlanStep } from 'tamber-shared/bot-groups/chat-data'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius } from '@/theme/tokens'
import { useLoopingAnimation } from '@/ui/motion/looping-animation'
import { CompanionFadeIn } from '../conversation/companion-entrance'
import { type BotGroupPlanStepState, botGroupPlanStepState } from './plan-rules'

/**
 * One direction of the pulse; fading out and back takes 1,500 ms.
 */
const HALF_PULSE_MS = 750

/** What a step shows: work that was stopped in the middle does not go on. */
export function shownStepState(plan: BotGroupPlan, step: BotGroupPlanStep): BotGroupPlanStepState {
  const state = botGroupPlanStepState(plan, step)
  // Talks have their stopped and queued turns settled by now, so the checks below matter for the
  // other kinds of plan. Stopping is again tested before queueing.
  if (state !== 'running') return state
  if (plan.status === 'stopped') return 'stopped'
  return step.executionStatus === 'queued' ? 'queued' : 'running'
}

/** Breathes while work goes on. */
export function RunningDot({ testID = 'botGroup.plan.running' }: { testID?: string }) {
  const { colors } = useTheme()
  const isPulsing = useLoopingAnimation()
  const opacity = useSharedValue(1)
  useEffect(() => {
    // Without the looping animation the dot stays at its full opacity of 1.
    if (!isPulsing) return
    // -1 repeats without end, and `true` runs every other round backwards, so the opacity glides
    // from 0.3 back to 1 instead of jumping.
    opacity.value = withRepeat(
      withTiming(0.3, { duration: HALF_PULSE_MS, easing: Easing.inOut(Easing.ease) }),
      -1,
      true,
    )
    // Cancelling alone would freeze the dot at whatever opacity it had reached, so it is set back
    // to 1.
    return () => {
      cancelAnimation(opacity)
      opacity.value = 1
    }
  }, [isPulsing, opacity])
  const pulse = useAnimatedStyle(() => ({ opacity: opacity.value }))
  return (
    <Animated.View
      aria-hidden
      style={[
        { width: 6, height: 6, margin: 4, borderRadius: radius.pill, backgroundColor: colors.statusAccent },
        pulse,
      ]}
      testID={testID}
    />
  )
}

/** `isNews`: a step that is done now comes in with a small movement. */
export function StepStatusMark({ state, isNews }: { state: BotGroupPlanStepState; isNews: boolean }) {
  const { colors } = useTheme()
  const look = { size: iconSize.sm, strokeWidth: iconStroke.regular }
  switch (state) {
    case 'running':
      return <RunningDot />
    case 'done':
      return (
        <CompanionFadeIn play={isNews} distance={0} scaleFrom={0.6}>
          <CircleCheck {...look} color={colors.textSecondary} />
        </CompanionFadeIn>
      )
    case 'failed':
      return <CircleAlert {...look} color={colors.errorText} />
    case 'skipped':
      return <CircleMinus {...look} color={colors.textTertiary} />
    // Pending, queued and stopped steps share this mark; the label in the row tells them apart.
    default:
      return <CircleDashed {...look} color={colors.textTertiary} />
  }
}
