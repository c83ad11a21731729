/*
 * Shows an invented conversation in the app's message list and, when the address asks for it,
 * measures one sweep through it. The address gives the options, the options give the items and a
 * run key, and a new key or a change of auto starts the effect afresh. The effect hands the list
 * to the sweep and puts what it is told into state, which the bar at the bottom displays.
 */
import { useLocalSearchParams } from 'expo-router'
import { useEffect, useMemo, useRef, useState } from 'react'
import { useWindowDimensions, View } from 'react-native'
import { type MessageListHandle, MessageRenderer } from '@/sessions/conversation-view/message-renderer'
import {
  getMobileMarkdownRenderMetrics,
  getMobileMessageWebViewMetrics,
  resetMobileMarkdownRenderMetrics,
} from '@/sessions/render-metrics'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { lineOf, readHarnessOptions, runKeyOf, sweepWhenSettled } from './harness-run'
import { buildListPerfRenderItems } from './long-conversation'

interface Outcome {
  status: string
  lines: string[]
}

/** A long made-up conversation in the list that people read, to feel or to measure how it scrolls. */
export default function ListPerfHarness() {
  const styles = useThemedStyles(createStyles)
  const { width } = useWindowDimensions()
  const params = useLocalSearchParams<Record<string, string>>()
  // This is a new object on each render. Effects and memos below therefore depend on plain values
  // taken from it; depending on the object would restart the sweep whenever the outcome is set.
  const options = readHarnessOptions(params)
  const { turns, media, auto } = options
  const runKey = runKeyOf(options)
  const items = useMemo(() => buildListPerfRenderItems(turns, { media }), [turns, media])
  const list = useRef<MessageListHandle>(null)
  const [outcome, setOutcome] = useState<Outcome>({ status: '', lines: [] })

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key names everything that a run depends on
  useEffect(() => {
    // Clears the figures of the run before, which would otherwise stand beside the new status
    // until this one ends.
    setOutcome({ status: auto ? 'waiting…' : 'manual', lines: [] })
    if (!auto) return
    // Has to come before the sweep, so that the markdown counters don't include earlier runs.
    resetMobileMarkdownRenderMetrics()
    const swept = {
      // The ref is read at each call, not once, because the list may not be mounted at the first
      // look. Null then means that the wait goes on.
      metrics: () => list.current?.metrics() ?? null,
      scrollTo: (y: number) => list.current?.scrollTo(y),
    }
    // What comes back is the cleanup of the effect, so leaving the screen or changing the run
    // stops both timer and sweep.
    return sweepWhenSettled(swept, options, (status, result) => {
      // Read when the status is told, which for a finished sweep is right after its last frame.
      const counters = [getMobileMarkdownRenderMetrics(), getMobileMessageWebViewMetrics()]
      setOutcome({
        status,
        lines: result ? [lineOf(result), ...counters.map((counted) => JSON.stringify(counted))] : [],
      })
    })
  }, [runKey, auto])

  return (
    <View style={styles.screen}>
      <MessageRenderer
        ref={list}
        items={items}
        scrollResetKey={runKey}
        actions={{ screenWidth: width, remoteDeviceId: '', isSessionStreaming: false }}
        remoteDeviceId=""
        bottomOverlayHeight={0}
        hasOlderMessages={false}
        loadingOlder={false}
        progressKey={null}
      />
      <View style={styles.bar}>
        <Text style={styles.status} testID="listperf.status">
          {outcome.status}
        </Text>
        {outcome.lines.map((line) => (
          <Text key={line} style={styles.line} selectable testID="listperf.line">
            {line}
          </Text>
        ))}
      </View>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    bar: { padding: spacing.md, gap: spacing.xs, borderTopWidth: 1, borderTopColor: colors.border },
    status: { ...textStyles.footnote, color: colors.textPrimary },
    line: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
