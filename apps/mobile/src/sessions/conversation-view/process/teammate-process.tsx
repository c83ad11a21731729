/*
 * Draws a foldable process: a header with status and title, and a body that unfolds beneath it.
 * Whether it is open is kept in expandedBlocks under the process id, with a second entry that
 * remembers a choice made by hand. Processes nest through EnclosingProcessContext: a press inside
 * one is reported outwards, and each enclosing process pins itself open and passes the report on.
 * Work segments are the inner form, a secondary process when there are tools and a plain line
 * otherwise.
 */
import { Sparkles, SquareTerminal } from 'lucide-react-native'
import { type ReactNode, useContext, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useSteadyCallback } from '@/lib/use-steady-callback'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing } from '@/theme/tokens'
import { Unfolding } from '@/ui/motion/unfolding'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { expandedBlocks } from '../../rich-text/markdown/expanded-blocks'
import { useElapsedSince } from '../cards/thinking-card'
import { useFoldableExpandedState } from '../cards/use-foldable-expanded'
import { formatLocalizedDuration } from '../localized-duration'
import { EnclosingProcessContext, ProcessDisclosureContext } from './process-context'
import { useProcessFooterInset } from './process-footer-inset'
import { createHeaderStyles, ProcessHeader, type ProcessTitle, STATUS_WIDTH } from './process-header'

/** Counts up while the work runs and then says how long it took. */
export function useTeammateElapsedTitle(running: boolean, startedAtMs?: number, durationMs?: number): string {
  const { t } = useTranslation()
  const live = useElapsedSince(startedAtMs, running)
  // The live count goes first; the given duration stands in when there is none.
  const elapsed = live ?? durationMs
  // A missing or non-finite time gets the wording without a duration. Zero passes the test and is
  // formatted like any other number.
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
  // Until the manual entry is set, the stored value is ignored and the running state decides. A
  // process that runs is open and folds when the work ends; if the user folds it halfway, stored
  // is false and manual is true, so it stays folded.
  const expanded = manual ? stored : opensItself
  const choose = (open: boolean) => {
    // The value is written before the flag. Once manual is set the stored value decides, so the
    // other order could let an old value through in between.
    expandedBlocks.setExpanded(id, open)
    expandedBlocks.setExpanded(`${id}:manual`, true)
  }
  // pinOpen acts only while there is no manual choice, so a later press inside never overrides
  // what the user has set.
  return { expanded, toggle: () => choose(!expanded), pinOpen: () => manual || choose(true) }
}

interface TeammateProcessProps extends ProcessTitle {
  id: string
  running?: boolean
  /** Stands inside another process and never opens by itself. */
  secondary?: boolean
  /** The last row of the block around it. */
  railFooter?: boolean
  /**
   * A function receives the expanded state, for contents that depend on it.
   */
  children: ReactNode | ((expanded: boolean) => ReactNode)
}

/** Work in one line; what was done hangs from it. */
export function TeammateProcess(props: TeammateProcessProps) {
  const { id, title, running = false, secondary = false, railFooter = false } = props
  const styles = useThemedStyles(createStyles)
  // A secondary process passes false even while running, so only a choice by hand opens it.
  const { expanded, toggle, pinOpen } = useProcessExpanded(id, running && !secondary)
  const inspectList = useContext(ProcessDisclosureContext)
  const outer = useContext(EnclosingProcessContext)
  // Read only when the header is pressed, so a new height needs no draw.
  const bodyHeight = useRef(0)
  const [railInset, setRailInset] = useState(0)
  const touched = useRef<() => void>(undefined)
  // There is no dependency list on purpose: the ref is renewed after every draw, so the context
  // object below can stay the same and still reach the latest pinOpen and outer.
  useLayoutEffect(() => {
    touched.current = () => {
      pinOpen()
      outer?.inspect()
    }
  })
  // With empty dependencies the context value never changes, so its readers are not drawn again
  // whenever this process is.
  const own = useMemo(() => ({ inspect: () => touched.current?.(), setRailInset }), [])
  const { setRowHeight, setTextHeight } = useProcessFooterInset(!expanded, secondary && railFooter)
  // The list is told the height before the toggle, while the body is still open: folding a body of
  // 240 passes 240, unfolding passes 0. Only the outer processes are inspected here, because
  // toggle already records the choice for this one.
  const press = useSteadyCallback(() => {
    inspectList?.(expanded ? bodyHeight.current : 0)
    outer?.inspect()
    toggle()
  })
  const { titleContent, titleAccessory, statusIcon } = props
  return (
    <View style={secondary ? null : styles.process}>
      <ProcessHeader
        {...{ title, titleContent, titleAccessory, statusIcon, running, secondary, expanded }}
        {...{ setRowHeight, setTextHeight }}
        onPress={press}
      />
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
  const header = useThemedStyles(createHeaderStyles)
  const look = { size: iconSize.sm, strokeWidth: iconStroke.regular, color: colors.textSecondary }
  // Without tools there is nothing to unfold, so id, children and last go unused and a plain line
  // is drawn.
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
  // Borrows the status and title styles of the process header, so that this line matches the
  // foldable segments next to it.
  return (
    <View style={styles.line}>
      <View style={header.status}>{running ? <Spinner size={iconSize.sm} /> : <Sparkles {...look} />}</View>
      <Text style={[header.title, header.secondaryTitle]}>{title}</Text>
    </View>
  )
}

/**
 * The margin and padding of body add up to STATUS_WIDTH plus spacing.sm, the same indent as
 * secondaryBody. Splitting it puts the left edge of the body half a status width in, and the rail,
 * 1 wide and shifted by -0.5, is centred on that edge.
 */
const createStyles = (colors: Palette) =>
  ({
    // The line is less high than what can be touched.
    process: { marginVertical: -spacing.sm },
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
