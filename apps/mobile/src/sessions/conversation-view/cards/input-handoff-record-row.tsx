/*
 * Turns a stored record of an input request into one line on a divider pill. Data that does not
 * pass the guard draws nothing at all, while a missing host or an unreadable time only shortens
 * the line.
 */
import { KeyRound } from 'lucide-react-native'
import { formatPresentationTime } from '@/i18n/presentation-localizer'
import { useTranslation } from '@/i18n/use-translation'
import { readInteger, readOneOf, readText, type UnknownRecord } from '@/lib/read-record'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import {
  type InputHandoffEndRecord,
  inputHandoffRecordHost,
  inputHandoffRecordMessage,
} from '../../conversation/messages/input-handoff-record'
import { DividerPill } from './divider-pill'

/**
 * Checks just the status and the steps. The other fields are not vouched for, which is why origin
 * and time are read with their own checks below.
 */
const isRecord = (data: object): data is InputHandoffEndRecord => {
  const { status, steps } = data as UnknownRecord
  return readOneOf(status, ['succeeded', 'cancelled', 'failed', 'expired']) !== null && readInteger(steps, 0) !== null
}

/** How a request to type something on the agent's behalf ended. */
export function InputHandoffRecordRow({ data }: { data: UnknownRecord }) {
  const { colors } = useTheme()
  const { t, language } = useTranslation()
  if (!isRecord(data)) return null
  const { key, params } = inputHandoffRecordMessage(data)
  // An unparsable time does not throw but gives a date whose time is NaN; the test below then
  // leaves it out.
  const at = new Date(readText((data as UnknownRecord).at) ?? '')
  const line = [
    t(`interaction.inputHandoff.record.${key}`, { ...params }),
    inputHandoffRecordHost(readText(data.origin) ?? undefined),
    !Number.isNaN(at.getTime()) && formatPresentationTime(at, language),
  ]
    .filter(Boolean)
    .join(' · ')
  // The label carries the full line, so a screen reader gets it even where the visible text is
  // cut.
  return (
    <DividerPill accessibilityLabel={line} testID="message.systemCard.input-handoff">
      <KeyRound size={iconSize.xs} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
      <Text numberOfLines={1} style={{ ...textStyles.caption, flexShrink: 1, color: colors.textTertiary }}>
        {line}
      </Text>
    </DividerPill>
  )
}
