/*
 * Turns a task's status into a dot, a check or an alert, coloured from the theme.
 */
import { CircleAlert, CircleCheck } from 'lucide-react-native'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { RunningDot } from '../plans/step-status'

/** How far a task is, in one small sign. */
export function TaskStatusMark({ status }: { status: string }) {
  const { colors } = useTheme()
  const look = { size: iconSize.sm, strokeWidth: iconStroke.regular }
  if (status === 'running' || status === 'queued') return <RunningDot testID="companion.taskCard.running" />
  if (status === 'completed') return <CircleCheck {...look} color={colors.textSecondary} />
  if (status === 'failed' || status === 'timed-out') return <CircleAlert {...look} color={colors.errorText} />
  // The status is an open string, so one that is not named above shows no sign instead of a wrong
  // one.
  return null
}
