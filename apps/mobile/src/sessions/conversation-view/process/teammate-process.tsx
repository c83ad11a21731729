import { ChevronRight, Layers, Sparkles, SquareTerminal } from 'lucide-react-native'
import { memo, type ReactNode, useContext, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { View } from 'react-native'
import Animated, { useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, lineHeight, listDisclosureMotion, spacing, typeScale } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { easing, useMotionDuration } from '@/ui/motion/motion'
import { Unfolding } from '@/ui/motion/unfolding'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { expandedBlocks } from '../../rich-text/markdown/expanded-blocks'
import { useElapsedSince } from '../cards/thinking-card'
import { useFoldableExpandedState } from '../cards/use-foldable-expanded'
import { formatLocalizedDuration } from '../localized-duration'
import { EnclosingProcessContext, ProcessDisclosureContext } from './process-context'
import { PROCESS_HEADER_HEIGHT, useProcessFooterInset } from './process-footer-inset'

const STATUS_WIDTH = 14

/** Counts up while the work runs and then says how long it took. */
export function useTeammateElapsedTitle(running: boolean, startedAtMs?: number, durationMs?: number): string {
  const { t } = useTranslation()
  const live = useElapsedSince(startedAtMs, running)
  const elapsed = live ?? durationMs
  if (elapsed === undefined || !Number.isFinite(elapsed))
    return t(`chat.teammateProcess.${running ? 'processing' : 'worked'}`)
  return t(`chat.teammateProcess.${running ? 'elapsed' : 'took'}`, { duration: formatLocalizedDuration(elapsed) })
}

/**
 * Opens by itself while its work runs and closes when it ends, until the user opens or closes it or something inside
 * it; from then on it stays as they left it.
 */
function useProcessExpanded(id: string, opensItself: boolean) {
  const [stored] = useFoldableExpandedState(id)
  const [manual] = useFoldableExpandedState(`${id}:manual`)
  const expanded = manual ? stored : opensItself
  const choose = (open: boolean) => {
    expandedBlocks.setExpanded(id, open)
    expandedBlocks.setExpanded(`${id}:manual`, true)
  }
  return { expanded, toggle: () => choose(!expanded), pinOpen: () => manual || choose(true) }
}

interface TeammateProcessProps {
  id: string
  title: string
  /** In the place of the title's text. */
  titleContent?: ReactNode
  titleAccessory?: ReactNode
  running?: boolean
  /** Stands inside another process and never opens by itself. */
  secondary?: boolean
  statusIcon?: ReactNode
  /** The last row of the block around it. */
  railFooter?: boolean
  children: ReactNode | ((expanded: boolean) => ReactNode)
}

/** Work in one line; what was done hangs from it. */
export function TeammateProcess(props: TeammateProcessProps) {
  const { id, title, titleContent, titleAccessory, running = false, secondary = false, railFooter = false } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { expanded, toggle, pinOpen } = useProcessExpanded(id, running && !secondary)
  const inspectList = useContext(ProcessDisclosureContext)
  const outer = useContext(EnclosingProcessContext)
  const bodyHeight = useRef(0)
  const [railInset, setRailInset] = useState(0)
  const touched = useRef<() => void>(undefined)
  useLayoutEffect(() => {
    touched.current = () => {
      pinOpen()
      outer?.inspect()
    }
  })
  const own = useMemo(() => ({ inspect: () => touched.current?.(), setRailInset }), [])
  // Only a process within another one ends that one's rail. The rest are not measured, which would draw them again.
  const { setRowHeight, setTextHeight } = useProcessFooterInset(!expanded, secondary && railFooter)
  const press = () => {
    inspectList?.(expanded ? bodyHeight.current : 0)
    outer?.inspect()
    toggle()
  }
  const statusIcon =
    props.statusIcon ??
    (secondary ? null : running ? (
      <Spinner size={iconSize.sm} />
    ) : (
      <Layers size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
    ))
  return (
    <View style={secondary ? null : styles.process}>
      <Touchable
        accessibilityLabel={title}
        accessibilityState={{ expanded }}
        onLayout={secondary ? ({ nativeEvent }) => setRowHeight(nativeEvent.layout.height) : undefined}
        onPress={press}
        testID={secondary ? 'message.processRecords' : 'message.teammateProcess'}
        style={[styles.header, titleAccessory ? styles.wide : null]}
      >
        {statusIcon ? <View style={styles.status}>{statusIcon}</View> : null}
        {titleContent ?? (
          <Text
            numberOfLines={titleAccessory ? 1 : undefined}
            onLayout={secondary ? ({ nativeEvent }) => setTextHeight(nativeEvent.layout.height) : undefined}
            style={[styles.title, secondary && styles.secondaryTitle, titleAccessory ? styles.filling : null]}
          >
            {title}
          </Text>
        )}
        {titleAccessory}
        <TurningChevron open={expanded} />
      </Touchable>
      <Unfolding open={expanded} onHeight={(height) => (bodyHeight.current = height)}>
        <View style={secondary ? styles.secondaryBody : styles.body}>
          {secondary ? null : (
            <View style={[styles.rail, { bottom: spacing.xs + railInset }]} testID="message.processGuide" />
          )}
          <EnclosingProcessContext value={own}>
            {typeof props.children === 'function' ? props.children(expanded) : props.children}
          </EnclosingProcessContext>
        </View>
      </Unfolding>
    </View>
  )
}

const TurningChevron = memo(function TurningChevron({ open }: { open: boolean }) {
  const { colors } = useTheme()
  const duration = useMotionDuration(listDisclosureMotion.duration)
  const turn = useSharedValue(open ? 90 : 0)
  useEffect(() => {
    turn.value = withTiming(open ? 90 : 0, { duration, easing: easing.move })
  }, [turn, open, duration])
  const style = useAnimatedStyle(() => ({ transform: [{ rotate: `${turn.value}deg` }] }))
  return (
    <Animated.View style={style}>
      <ChevronRight aria-hidden size={iconSize.glyph} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
    </Animated.View>
  )
})

interface TeammateWorkSegmentProps {
  id: string
  title: string
  running: boolean
  hasTools: boolean
  children: ReactNode
  last?: boolean
}

/** The work between two things that were said. */
export function TeammateWorkSegment({
  id,
  title,
  running,
  hasTools,
  children,
  last = false,
}: TeammateWorkSegmentProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const look = { size: iconSize.sm, strokeWidth: iconStroke.regular, color: colors.textSecondary }
  if (hasTools) {
    return (
      <TeammateProcess
        id={id}
        title={title}
        running={running}
        secondary
        railFooter={last}
        statusIcon={running ? <Spinner size={iconSize.sm} /> : <SquareTerminal {...look} />}
      >
        {children}
      </TeammateProcess>
    )
  }
  return (
    <View style={styles.line}>
      <View style={styles.status}>{running ? <Spinner size={iconSize.sm} /> : <Sparkles {...look} />}</View>
      <Text style={[styles.title, styles.secondaryTitle]}>{title}</Text>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    // The line is less high than what can be touched.
    process: { marginVertical: -spacing.sm },
    header: {
      flexDirection: 'row',
      alignItems: 'center',
      alignSelf: 'flex-start',
      maxWidth: '100%',
      minHeight: PROCESS_HEADER_HEIGHT,
      gap: spacing.sm,
    },
    wide: { alignSelf: 'stretch' },
    status: { width: STATUS_WIDTH, height: 20, alignItems: 'center', justifyContent: 'center' },
    title: {
      flexShrink: 1,
      fontSize: typeScale.bodySmall,
      lineHeight: lineHeight.bodySmall,
      color: colors.textSecondary,
    },
    secondaryTitle: { fontSize: typeScale.footnote, lineHeight: lineHeight.caption },
    filling: { flex: 1 },
    body: {
      marginLeft: STATUS_WIDTH / 2,
      paddingLeft: STATUS_WIDTH / 2 + spacing.sm,
      paddingBottom: spacing.xs,
      gap: spacing.md,
    },
    secondaryBody: { gap: spacing.xs, paddingLeft: STATUS_WIDTH + spacing.sm },
    rail: { position: 'absolute', left: -0.5, top: 0, width: 1, backgroundColor: colors.border, pointerEvents: 'none' },
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 28 },
  }) as const
