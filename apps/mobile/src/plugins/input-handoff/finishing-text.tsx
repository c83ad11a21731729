/*
 * Tells that the entered input is being worked on, with a countdown in seconds when an end time is
 * known.
 */
import { useEffect, useReducer } from 'react'
import type { StyleProp, TextStyle } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { every } from '@/lib/clock'
import { Text } from '@/ui/text/text'

const TICK_MS = 250

/** The computer is doing what was entered. */
export function FinishingText({ until, style }: { until?: number; style?: StyleProp<TextStyle> }) {
  const { t } = useTranslation()
  const [, tick] = useReducer((count: number) => count + 1, 0)
  // Without an end time no timer runs.
  useEffect(() => (until === undefined ? undefined : every(TICK_MS, tick)), [until])
  // Rounds up and stops at zero: 2,300 ms left reads 3, and a time already past reads 0.
  const count = Math.max(0, Math.ceil(((until ?? 0) - Date.now()) / 1_000))
  return (
    <Text style={style}>
      {until === undefined
        ? t('interaction.inputHandoff.phase.finishingNow')
        : t('interaction.inputHandoff.phase.finishing', { count })}
    </Text>
  )
}
