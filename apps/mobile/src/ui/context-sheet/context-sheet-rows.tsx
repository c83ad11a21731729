/*
 * Builds what stands inside a context sheet: titled groups, rows, a row that opens a menu, notes,
 * an error and a footer button. A row takes its form from its handlers: with one it is touchable,
 * without any it is a plain view, and both show the same content. A press can go through the
 * dismiss context, which holds the action back until the sheet has gone. The select row wraps such
 * a plain row in a pull-down menu and passes on only ids that its options allow. Group, row, row
 * end and note draw on the themed style factory at the end.
 */
import { Children, Fragment, isValidElement, type ReactNode, useContext } from 'react'
import { type StyleProp, StyleSheet, type TextStyle, View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, lineHeight, spacing, textStyles, typeScale } from '@/theme/tokens'
import { MainWindowActionButton } from '../buttons/action-button'
import { Chevron } from '../buttons/chevron'
import { ChosenMark } from '../buttons/chosen-mark'
import { mobileInteractionStyles } from '../buttons/interaction-styles'
import { Touchable } from '../buttons/touchable'
import { AnchoredPullDownMenu } from '../menus/pull-down-menu'
import { ErrorNotice } from '../notices/error-notice'
import { Spinner } from '../notices/spinner'
import { Text } from '../text/text'
import { ContextSheetDismissContext } from './dismiss-context'

type NoteTone = 'secondary' | 'error'

interface GroupProps {
  label?: string
  /** Rows; a line stands between each two that are shown. */
  children?: ReactNode
  footer?: string
  footerTone?: NoteTone
  footerTestID?: string
}

/**
 * `Children.toArray` drops null, undefined and booleans, so the index counts only real entries:
 * `[row, false, row]` becomes two, with one line before index 1. It does not look inside fragments
 * or components: several rows in one fragment count as one entry with no lines between them, and a
 * component that renders null still gets its line.
 */
export function ContextSheetGroup({ label, children, footer, footerTone, footerTestID }: GroupProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.group}>
      {label ? <Text style={styles.groupLabel}>{label}</Text> : null}
      {Children.toArray(children).map((row, index) => (
        <Fragment key={isValidElement(row) && row.key !== null ? row.key : `text:${String(row)}`}>
          {index > 0 ? <View style={styles.separator} /> : null}
          {row}
        </Fragment>
      ))}
      {footer ? <ContextSheetNote text={footer} tone={footerTone} testID={footerTestID} style={styles.footer} /> : null}
    </View>
  )
}

interface RowProps {
  label: string
  icon?: ReactNode
  detail?: string
  /**
   * Used only together with `detail`; one line when left out.
   */
  detailLines?: number
  value?: string
  /**
   * The string `'chevron'` draws the arrow to the right; any other node is shown as given, inside
   * a view of its own.
   */
  trailing?: 'chevron' | ReactNode
  /**
   * Side of a square in which a trailing node is centred, so that icons of different widths line
   * up. It has no effect on `'chevron'`, and 0 counts as not given.
   */
  trailingSize?: number
  /** Of a row among others to choose from: whether it is the present choice. */
  chosen?: boolean
  /**
   * Leaving out both this and `onLongPress` makes the row a plain view without a press target.
   */
  onPress?: () => void
  onLongPress?: () => void
  /** The sheet closes first; the action runs once it has gone. */
  dismissBeforePress?: boolean
  disabled?: boolean
  /**
   * Blocks presses and puts a spinner in place of everything at the row's end, the chosen mark
   * included.
   */
  busy?: boolean
  destructive?: boolean
  /**
   * Reaches only the touchable form of the row.
   */
  accessibilityHint?: string
  testID?: string
}

/**
 * The label may wrap while it stands alone; with a detail beneath it, it is cut to one line.
 */
export function ContextSheetRow(props: RowProps) {
  const { label, onPress, disabled = false, busy = false } = props
  const styles = useThemedStyles(createStyles)
  const closeThen = useContext(ContextSheetDismissContext)
  // Stays undefined without `onPress`, and the choice between plain view and touchable relies on
  // that. Outside a sheet the context's default runs the action at once, so `dismissBeforePress`
  // does no harm there.
  const press = onPress && (props.dismissBeforePress ? () => closeThen(onPress) : onPress)
  const content = (
    <>
      {props.icon}
      <View style={styles.texts}>
        <Text
          numberOfLines={props.detail ? 1 : undefined}
          style={[styles.label, props.destructive && styles.destructive]}
        >
          {label}
        </Text>
        {props.detail ? (
          <Text numberOfLines={props.detailLines ?? 1} style={styles.detail}>
            {props.detail}
          </Text>
        ) : null}
      </View>
      <RowEnd {...props} />
    </>
  )
  // Nothing happens on a press: the row only carries what stands at its end, such as a switch.
  if (!press && !props.onLongPress) {
    return (
      <View style={[styles.row, disabled && mobileInteractionStyles.disabled]} testID={props.testID}>
        {content}
      </View>
    )
  }
  // A busy row refuses presses just as a disabled one does, but gets null as its `disabledStyle`,
  // so that waiting does not look like being unavailable. A row that is both keeps the look of a
  // disabled one.
  return (
    <Touchable
      accessibilityLabel={label}
      accessibilityHint={props.accessibilityHint}
      accessibilityState={{ busy: busy || undefined, selected: props.chosen }}
      disabled={disabled || busy}
      disabledStyle={busy && !disabled ? null : undefined}
      onPress={press}
      onLongPress={props.onLongPress}
      testID={props.testID}
      style={styles.row}
    >
      {content}
    </Touchable>
  )
}

/**
 * Busy wins over everything else. Otherwise value, trailing node and chosen mark stand in that
 * order, and with none of them there is no end view at all, which would still take up the row's
 * gap.
 */
function RowEnd({ busy, chosen = false, value, trailing, trailingSize }: RowProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  if (busy) return <Spinner color={colors.textSecondary} />
  if (!value && !trailing && !chosen) return null
  // A size of 24 gives a box of 24 by 24; without a size the view shrinks to its content.
  const sized = trailingSize ? { width: trailingSize, height: trailingSize, ...centred } : null
  return (
    <View style={styles.end}>
      {value ? (
        <Text numberOfLines={1} style={styles.value}>
          {value}
        </Text>
      ) : null}
      {trailing === 'chevron' ? <Chevron direction="right" /> : trailing ? <View style={sized}>{trailing}</View> : null}
      {chosen ? <ChosenMark /> : null}
    </View>
  )
}

/**
 * Stands below its user, which works because `RowEnd` reads it only while rendering, when the
 * whole module has been evaluated. `as const` keeps the literal types that style props demand.
 */
const centred = { alignItems: 'center', justifyContent: 'center' } as const

interface SelectRowProps {
  label: string
  options: { id: string; label: string; detail?: string; disabled?: boolean }[]
  /**
   * The id of the present option. If it matches none, the row shows `label` instead.
   */
  value?: string
  onChange: (id: string) => void
  disabled?: boolean
  testID?: string
}

/** Shows the present choice and opens the others as a menu. */
export function ContextSheetSelectRow({ label, options, value, onChange, disabled, testID }: SelectRowProps) {
  const { colors } = useTheme()
  // Gets no press handler, so it comes out as a plain view and leaves the touch to the menu around
  // it. With options `a: Daily` and `b: Weekly`, a value of `b` shows "Weekly". The test ID sits
  // here only when there is no menu to carry it, so it appears once in either case.
  const row = (
    <ContextSheetRow
      label={options.find((option) => option.id === value)?.label ?? label}
      disabled={disabled}
      trailing={<Chevron direction="down" color={colors.textSecondary} />}
      testID={disabled ? testID : undefined}
    />
  )
  // A disabled select has no menu around it at all, so nothing can open.
  if (disabled) return row
  return (
    <AnchoredPullDownMenu
      accessibilityLabel={label}
      testID={testID}
      actions={options.map((option) => ({
        id: option.id,
        title: option.label,
        subtitle: option.detail,
        disabled: option.disabled,
        state: option.id === value ? 'on' : 'off',
      }))}
      onAction={(id) => {
        // Passes on only the id of an option that exists and is enabled. Picking the present
        // option again still calls `onChange`.
        if (options.some((option) => option.id === id && !option.disabled)) onChange(id)
      }}
    >
      {row}
    </AnchoredPullDownMenu>
  )
}

interface NoteProps {
  text: string
  selectable?: boolean
  tone?: NoteTone
  style?: StyleProp<TextStyle>
  testID?: string
}

/**
 * `style` comes last and so wins over both the base and the tone; the footer of a group uses this
 * to take away the vertical padding.
 */
export function ContextSheetNote({ text, selectable, tone = 'secondary', style, testID }: NoteProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <Text selectable={selectable} style={[styles.note, tone === 'error' && styles.errorNote, style]} testID={testID}>
      {text}
    </Text>
  )
}

export function ContextSheetError({ text, testID }: { text: string; testID?: string }) {
  return <ErrorNotice message={text} messageTestID={testID} style={{ marginTop: spacing.md }} />
}

interface FooterButtonProps {
  label: string
  onPress: () => void
  busy?: boolean
  disabled?: boolean
  testID?: string
}

/**
 * `tone` follows the spread, so nothing handed in through the props can replace it.
 */
export function ContextSheetFooterButton(props: FooterButtonProps) {
  return <MainWindowActionButton action={{ ...props, tone: 'primary' }} />
}

/**
 * Takes the palette so that colours follow the theme. The texts of a row have `flex: 1` with
 * `minWidth: 0` and its end is capped at 60%, so a long value is cut off before it can push the
 * label out.
 */
const createStyles = (colors: Palette) =>
  ({
    group: { paddingTop: spacing.lg },
    groupLabel: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textTertiary },
    // Lies on the row's edge, so that rows keep their rhythm.
    separator: {
      height: StyleSheet.hairlineWidth,
      marginTop: -StyleSheet.hairlineWidth,
      backgroundColor: colors.border,
    },
    row: {
      minHeight: 48,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      padding: spacing.sm,
      // Reaches into the sheet's margin, so that the ring around a focused row clears its icon and its end.
      marginHorizontal: -spacing.sm,
    },
    texts: { flex: 1, minWidth: 0, gap: 2 },
    label: { ...textStyles.body, fontWeight: fontWeight.medium, color: colors.textPrimary },
    destructive: { color: colors.destructive },
    detail: { ...textStyles.footnote, color: colors.textTertiary },
    end: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, maxWidth: '60%', flexShrink: 0 },
    value: { ...textStyles.body, color: colors.textSecondary, flexShrink: 1 },
    note: {
      fontSize: typeScale.footnote,
      lineHeight: lineHeight.footnote,
      color: colors.textSecondary,
      paddingVertical: spacing.sm,
    },
    errorNote: { color: colors.errorText },
    // The rows above bring their own air.
    footer: { paddingVertical: 0 },
  }) as const
