/*
 * Draws a sheet's frame at an animated height and lets the title row act as its drag handle. The
 * wanted heights are first cut to the viewport, then passed through useRoomForContent together
 * with the measured heights of the parts, and the result feeds the drag. A settled drag comes back
 * as a new snap or as onClose; the snap itself is held by the caller. The body scrolls in its own
 * ScrollView or in one the caller renders.
 */
import { ChevronLeft } from 'lucide-react-native'
import {
  type ComponentRef,
  type ReactElement,
  type ReactNode,
  type Ref,
  useContext,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import {
  type LayoutChangeEvent,
  type NativeScrollEvent,
  type NativeSyntheticEvent,
  ScrollView,
  type StyleProp,
  StyleSheet,
  View,
  type ViewStyle,
} from 'react-native'
import { GestureDetector } from 'react-native-gesture-handler'
import Animated from 'react-native-reanimated'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '../buttons/touchable'
import { Text } from '../text/text'
import { FloatingSheetContext, usePaneViewport } from '../window/pane-viewport'
import { useContextSheetDrag } from './sheet-drag'
import type { ContextSheetHeights, ContextSheetSnap } from './snap-heights'
import { useRoomForContent } from './use-room-for-content'

/**
 * Changes only the width and colour of the handle.
 */
type Variant = 'default' | 'tasksheet'

interface ScrollContentProps {
  contentContainerStyle: StyleProp<ViewStyle>
  keyboardShouldPersistTaps: 'handled'
  onContentSizeChange: (width: number, height: number) => void
  onScroll: (event: NativeSyntheticEvent<NativeScrollEvent>) => void
  scrollEventThrottle: number
  style: StyleProp<ViewStyle>
  testID?: string
}

export interface SheetSurfaceProps {
  title: string
  /** A drag has closed the sheet. */
  onClose: () => void
  onBack?: () => void
  backAccessibilityLabel?: string
  headerLeading?: ReactNode
  headerTrailing?: ReactNode
  /** Stays above the scrolling part. */
  pinnedTop?: ReactNode
  children?: ReactNode
  /**
   * Replaces the ScrollView, and `children` with it. The props it receives have to reach the
   * scrolling view: they measure the content and show the line under the title once it is
   * scrolled.
   */
  renderScrollContent?: (props: ScrollContentProps) => ReactElement
  footer?: ReactNode
  scrollRef?: Ref<ComponentRef<typeof ScrollView>>
  heights: ContextSheetHeights
  snap: ContextSheetSnap
  onSnapChange: (snap: ContextSheetSnap) => void
  /**
   * Padding below the sheet at the bottom edge; a floating card uses a fixed spacing instead.
   */
  bottomInset: number
  variant?: Variant
  testID?: string
}

export function SheetGrabber({ style, variant = 'default' }: { style?: StyleProp<ViewStyle>; variant?: Variant }) {
  const { colors } = useTheme()
  const face =
    variant === 'tasksheet'
      ? { width: 30, backgroundColor: colors.sheetGrabber }
      : { width: 36, backgroundColor: colors.border }
  return (
    <View style={[{ alignItems: 'center' }, style]}>
      <View style={{ height: 5, borderRadius: radius.pill, ...face }} />
    </View>
  )
}

/**
 * The frame of every sheet: a handle, a title row, a scrolling body and what stays below it. A card in the middle of a
 * wide window opens to its full height by itself when its content needs that.
 */
export function SheetSurface(props: SheetSurfaceProps) {
  const { title, heights, snap, variant = 'default', testID } = props
  const styles = useThemedStyles(createStyles)
  const viewport = usePaneViewport()
  const floating = useContext(FloatingSheetContext)
  const paddingBottom = floating ? spacing.md : props.bottomInset
  // Half never exceeds full: with heights of 400 and 700, a viewport of 500 gives 400 and 500, and
  // one of 300 gives 300 for both.
  const full = Math.min(heights.full, viewport.height)
  const sheetHeights = { half: Math.min(heights.half, full), full }
  // Names the parts now on screen, so that the heights noted below can be matched to them. The
  // hairline in the padding is the edge line, which takes up height but is not measured.
  const room = useRoomForContent(sheetHeights, {
    shown: [
      ...(['header', 'content'] as const),
      ...(props.pinnedTop ? (['pinned'] as const) : []),
      ...(props.footer ? (['footer'] as const) : []),
    ],
    padding: paddingBottom + StyleSheet.hairlineWidth,
    growsFreely: floating,
  })
  // After a drag that dismisses, the height stays where the finger left it. Whoever gets onClose
  // has to close the sheet or mount the surface anew.
  const { gesture, animatedStyle } = useContextSheetDrag({
    heights: room.heights,
    snap,
    onSnapChange: props.onSnapChange,
    onDismiss: props.onClose,
  })
  const scroller = useRef<ComponentRef<typeof ScrollView>>(null)
  // Hands the inner ScrollView to the caller. With renderScrollContent it stays null, because no
  // ref is among the props passed on.
  useImperativeHandle(props.scrollRef, () => scroller.current as ComponentRef<typeof ScrollView>)
  const [isScrolled, setScrolled] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another title is another page, which begins at its top
  useLayoutEffect(() => {
    // Does nothing under renderScrollContent, where only the line under the title is reset.
    scroller.current?.scrollTo({ y: 0, animated: false })
    setScrolled(false)
  }, [title])
  // Beside a keyboard in a lying window, a footer that stays would leave the fields no room.
  const isLow = viewport.height < FOOTER_FROM_HEIGHT && !props.renderScrollContent
  const part = (name: string) => (testID ? `${testID}.${name}` : undefined)
  // Builds the layout handler for one part, which reports its height under that name each time it
  // changes.
  const noting =
    (name: 'header' | 'pinned' | 'footer') =>
    ({ nativeEvent }: LayoutChangeEvent) =>
      room.note(name, nativeEvent.layout.height)
  const scroll: ScrollContentProps = {
    contentContainerStyle: styles.scrollContent,
    keyboardShouldPersistTaps: 'handled',
    onContentSizeChange: (_width, height) => room.note('content', height),
    // Runs at most about every 32 ms, and renders again only when the offset crosses the
    // threshold.
    onScroll: ({ nativeEvent }) => setScrolled(nativeEvent.contentOffset.y > spacing.sm),
    scrollEventThrottle: 32,
    style: styles.scroll,
    testID: part('scroll'),
  }
  // Built once and put in one of two places: below the body, or at the end of the scrolled content
  // in a low viewport. There it drops its side padding, since the content around it already has
  // that.
  const footer = props.footer ? (
    <View onLayout={noting('footer')} style={[styles.footer, isLow && styles.innerFooter]} testID={part('footer')}>
      {props.footer}
    </View>
  ) : null
  // The title lies across the row without taking touches, so a drag that begins on it still
  // reaches the handle zone. collapsable={false} keeps a native view there for the gesture to
  // attach to.
  return (
    <Animated.View
      style={[styles.surface, floating && styles.floating, { paddingBottom }, animatedStyle]}
      testID={testID}
    >
      <GestureDetector gesture={gesture}>
        <View collapsable={false} onLayout={noting('header')} style={styles.dragZone}>
          <SheetGrabber style={styles.grabber} variant={variant} />
          <View style={styles.header}>
            {props.headerLeading ?? <BackSlot {...props} testID={part('back')} />}
            <View pointerEvents="none" style={styles.titleArea}>
              <Text accessibilityRole="header" numberOfLines={1} style={styles.title}>
                {title}
              </Text>
            </View>
            {props.headerTrailing ?? <View style={styles.slot} />}
          </View>
        </View>
      </GestureDetector>
      {props.pinnedTop ? (
        <View onLayout={noting('pinned')} style={styles.pinned}>
          {props.pinnedTop}
        </View>
      ) : null}
      <View style={[styles.edge, isScrolled && styles.scrolledEdge]} />
      {props.renderScrollContent ? (
        props.renderScrollContent(scroll)
      ) : (
        <ScrollView {...scroll} ref={scroller}>
          {props.children}
          {isLow ? footer : null}
        </ScrollView>
      )}
      {isLow ? null : footer}
    </Animated.View>
  )
}

function BackSlot({
  onBack,
  backAccessibilityLabel,
  testID,
}: Pick<SheetSurfaceProps, 'onBack' | 'backAccessibilityLabel' | 'testID'>) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  // The empty slot holds the left place; without it, space-between would move the trailing action
  // over to the left.
  if (!onBack) return <View style={styles.slot} />
  return (
    <Touchable
      accessibilityLabel={backAccessibilityLabel ?? t('shared.back')}
      hitSlop={8}
      onPress={onBack}
      testID={testID}
      style={[styles.slot, styles.button]}
    >
      <ChevronLeft size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
    </Touchable>
  )
}

const SIDE = 20
const TITLE_HEIGHT = 44
/**
 * A viewport 279 high scrolls its footer with the content, one of 280 keeps it fixed.
 */
const FOOTER_FROM_HEIGHT = 280

/**
 * The title keeps 44 free at both ends: 36 for a slot and 8 of air. Wider header actions would run
 * into a long title. The floating style adds the lower corners to the upper ones already rounded.
 */
const createStyles = (colors: Palette) =>
  ({
    surface: {
      maxHeight: '100%',
      overflow: 'hidden',
      backgroundColor: colors.sheetSurface,
      borderTopLeftRadius: radius.container,
      borderTopRightRadius: radius.container,
    },
    floating: { borderRadius: radius.container },
    dragZone: { paddingHorizontal: SIDE, paddingTop: spacing.sm },
    grabber: { marginBottom: 10 },
    header: { height: TITLE_HEIGHT, flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
    titleArea: {
      position: 'absolute',
      left: 44,
      right: 44,
      top: 0,
      bottom: 0,
      alignItems: 'center',
      justifyContent: 'center',
    },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    slot: { width: 36, height: 36 },
    button: {
      borderRadius: radius.pill,
      alignItems: 'center',
      justifyContent: 'center',
      backgroundColor: colors.surfaceChip,
    },
    pinned: { paddingHorizontal: SIDE },
    // What has been scrolled past ends at a line, not in the air under the title.
    edge: { height: StyleSheet.hairlineWidth },
    scrolledEdge: { backgroundColor: colors.border },
    scroll: { flex: 1 },
    // The header's own air counts towards the distance of the first group.
    scrollContent: { paddingHorizontal: SIDE, paddingBottom: spacing.lg, marginTop: -spacing.sm },
    footer: { paddingHorizontal: SIDE, paddingVertical: spacing.md },
    innerFooter: { paddingHorizontal: 0 },
  }) as const
