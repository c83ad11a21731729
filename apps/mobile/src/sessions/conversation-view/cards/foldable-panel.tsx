/*
 * Provides the header that opens and closes a body, and the rail that indents what belongs to it.
 * A panel either keeps its own state, through a hook that takes the block id, or follows a value
 * from its caller. That one resolved value drives the chevron, the accessibility state, the spoken
 * label and the choice of body, so they cannot disagree. The variant then picks between a bordered
 * card, measured by the layout, and a light plain form with fixed sizes.
 */
import type { ReactNode } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import type { MessageHierarchyLayout } from '../view-layouts'
import { useFoldableExpandedState } from './use-foldable-expanded'

interface FoldablePanelProps {
  /** Remembers the panel as open or closed beyond its row. */
  blockId?: string
  title: string
  subtitle?: string | null
  children: ReactNode
  /** Shown in the place of the body while closed. */
  collapsedBody?: ReactNode
  /**
   * When set, this wins over the panel's own state, and false counts as set.
   */
  controlledExpanded?: boolean
  /**
   * Belongs with `controlledExpanded`: without it a press flips the panel's own state, which the
   * controlled value keeps out of sight.
   */
  onControlledToggle?: () => void
  defaultExpanded?: boolean
  layout: MessageHierarchyLayout
  variant: 'card' | 'plain'
  /**
   * Drawn between the header and the body, outside the header's touch area, so a button in it does
   * not fold the panel.
   */
  footer?: ReactNode
  testID?: string
  leadingIcon?: ReactNode
  trailingMeta?: ReactNode
  chevronSize?: number
  chevronPosition?: 'leading' | 'trailing'
}

/** A header that names something, and the rest of it below for those who want to see it. */
export function FoldablePanel(props: FoldablePanelProps) {
  const { blockId, title, subtitle, layout, variant, chevronSize = 18, chevronPosition = 'leading' } = props
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Called even when the caller controls the panel, because hooks must run in the same order on
  // each render.
  const [ownExpanded, toggleOwn] = useFoldableExpandedState(blockId, props.defaultExpanded)
  // `??` and not `||`, or a controlled false would give way to an own state of true.
  const expanded = props.controlledExpanded ?? ownExpanded
  const isPlain = variant === 'plain'
  const chevron = <Chevron direction={expanded ? 'down' : 'right'} size={chevronSize} />
  // Without a collapsed body, a closed panel leaves out the whole body view, so no empty padding
  // remains under the header.
  const body = expanded ? props.children : props.collapsedBody
  // The plain header is 28 high at least, and 8 more above and below make a touch height of 44.
  // The card's header needs no such margin, since its height and padding come from the layout.
  return (
    <View style={isPlain ? styles.plain : styles.card}>
      <Touchable
        accessibilityLabel={t(`message.renderer.${expanded ? 'collapse' : 'expand'}Row`, { label: title })}
        accessibilityState={{ expanded }}
        hitSlop={isPlain ? { top: 8, bottom: 8 } : undefined}
        onPress={props.onControlledToggle ?? toggleOwn}
        testID={props.testID}
        style={[
          styles.header,
          isPlain
            ? styles.plainHeader
            : {
                gap: layout.foldHeaderGap,
                minHeight: layout.foldHeaderMinHeight,
                paddingHorizontal: layout.foldHeaderPaddingHorizontal,
                paddingVertical: layout.foldHeaderPaddingVertical,
              },
        ]}
      >
        {chevronPosition === 'leading' ? chevron : null}
        {props.leadingIcon}
        <View style={isPlain ? styles.plainTexts : styles.texts}>
          <Text numberOfLines={1} style={isPlain ? styles.plainTitle : styles.title}>
            {title}
          </Text>
          {subtitle ? (
            <Text numberOfLines={1} style={styles.subtitle}>
              {subtitle}
            </Text>
          ) : null}
        </View>
        {props.trailingMeta}
        {chevronPosition === 'trailing' ? chevron : null}
      </Touchable>
      {props.footer}
      {body ? (
        <View
          style={
            isPlain
              ? styles.plainBody
              : { paddingBottom: layout.foldBodyPaddingBottom, paddingHorizontal: layout.foldBodyPaddingHorizontal }
          }
        >
          {body}
        </View>
      ) : null}
    </View>
  )
}

/** What belongs to a header hangs from a thin line. */
export function Rail({ layout, children }: { layout: MessageHierarchyLayout; children: ReactNode }) {
  // The line is the view's left border; the layout sets only the distance from it to the content.
  const styles = useThemedStyles(createStyles)
  return <View style={[styles.rail, { paddingLeft: layout.railPaddingLeft }]}>{children}</View>
}

/**
 * The card hides overflow so that its content cannot stick out past the rounded corners. The plain
 * header is only as wide as its content, up to the full width, so the space beside it does not
 * react to presses.
 */
const createStyles = (colors: Palette) =>
  ({
    card: {
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radius.container,
      overflow: 'hidden',
    },
    plain: { gap: spacing.xs },
    header: { flexDirection: 'row', alignItems: 'center' },
    plainHeader: { gap: spacing.sm, minHeight: 28, alignSelf: 'flex-start', maxWidth: '100%' },
    texts: { flex: 1, minWidth: 0 },
    plainTexts: { flexShrink: 1, minWidth: 0 },
    title: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.textPrimary },
    plainTitle: { ...textStyles.bodySmall, color: colors.textSecondary },
    subtitle: { ...textStyles.caption, color: colors.textSecondary },
    plainBody: { paddingLeft: 6, paddingTop: spacing.xs },
    rail: { borderLeftWidth: 1, borderLeftColor: colors.border, gap: spacing.sm },
  }) as const
