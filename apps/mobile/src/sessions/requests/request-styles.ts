/*
 * Builds the named styles of the request cards from the palette, in a regular and a companion
 * form. The companion form spreads the regular one and replaces single entries, so a change to the
 * regular form reaches both, except where the companion sets its own value. Cards get their set
 * from useRequestStyles, which chooses by context, and lay entries over each other themselves,
 * such as chosenOption over option.
 */
import { useContext } from 'react'
import { StyleSheet, type TextStyle, type ViewStyle } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, monoFont, radius, spacing, textStyles } from '@/theme/tokens'
import { CompanionLookContext } from './companion-look'

/**
 * The groups only break up a long union. A new name must also get an entry in makeRequestStyles,
 * or the record no longer type-checks; the companion form then inherits it through its spread.
 */
type Boxes =
  | ('root' | 'header' | 'headerTexts' | 'headerButton' | 'card' | 'cardHeader' | 'code' | 'risk' | 'actions')
  | ('button' | 'primary' | 'secondary' | 'inline' | 'stackedButton' | 'optionList' | 'option' | 'chosenOption')
  | ('optionTexts' | 'indicator' | 'chosenIndicator' | 'send' | 'step' | 'outlineItem')
/**
 * Kept apart from the boxes because these may carry font properties, which a ViewStyle does not
 * accept. The input and the plan editor belong here since they are text fields.
 */
type Texts =
  | ('eyebrow' | 'headerTitle' | 'headerButtonText' | 'kind' | 'title' | 'detail' | 'codeText' | 'riskText')
  | ('buttonText' | 'primaryText' | 'optionText' | 'customOptionText' | 'input' | 'planEditor' | 'error')
/**
 * Every name is required, so an entry without styles of its own is an empty object, and a card can
 * use it in either form without asking first.
 */
type RequestStyles = Record<Boxes, ViewStyle> & Record<Texts, TextStyle>

/**
 * A minimum, so a button still grows with a label of several lines. The companion button has no
 * vertical padding and relies on this for its height.
 */
const COMPANION_BUTTON_HEIGHT = 36

/** What all cards of the panel are made of. */
function makeRequestStyles(colors: Palette): RequestStyles {
  // Shared by the input and the plan editor, which spread it first and then set what differs. The
  // input starts at a height of 44 and stops growing at 140; the plan editor takes another radius
  // and footnote text.
  const field: TextStyle = {
    ...textStyles.bodySmall,
    minHeight: 44,
    paddingHorizontal: spacing.lg,
    paddingVertical: 10,
    borderRadius: radius.container,
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
    color: colors.textPrimary,
  }
  // Some entries are incomplete on purpose. The option has no gap, minimum height or horizontal
  // padding, which the row adds from its touch layout, and the indicator has no radius, because
  // the row makes it a checkbox or a radio button.
  return {
    root: {},
    header: { flexDirection: 'row', alignItems: 'center' },
    headerTexts: { flex: 1, minWidth: 0, flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    headerButton: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: 6, minWidth: 44 },
    eyebrow: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.statusAwaiting },
    headerTitle: { ...textStyles.footnote, flexShrink: 1, color: colors.textSecondary },
    headerButtonText: { ...textStyles.footnote, color: colors.textSecondary, fontVariant: ['tabular-nums'] },
    card: {},
    cardHeader: { gap: spacing.xs },
    kind: { ...textStyles.footnote, color: colors.textSecondary },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    detail: { ...textStyles.footnote, color: colors.textSecondary },
    code: {
      gap: spacing.xs,
      padding: spacing.md,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.chatCodeBorder,
      backgroundColor: colors.chatCodeSurface,
    },
    codeText: { ...textStyles.bodySmall, fontFamily: monoFont, color: colors.textPrimary },
    risk: { flexDirection: 'row', gap: spacing.sm, paddingVertical: spacing.xs },
    riskText: { ...textStyles.footnote, flex: 1, color: colors.warningFg },
    actions: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm, marginTop: spacing.xs },
    button: {
      flexGrow: 1,
      alignItems: 'center',
      justifyContent: 'center',
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.sm,
      borderRadius: radius.pill,
    },
    primary: { backgroundColor: colors.cta },
    secondary: { backgroundColor: colors.surfaceChip },
    inline: { flexGrow: 0, paddingHorizontal: spacing.md },
    stackedButton: {},
    buttonText: {
      ...textStyles.bodySmall,
      fontWeight: fontWeight.medium,
      color: colors.textPrimary,
      textAlign: 'center',
    },
    primaryText: { fontWeight: fontWeight.semibold, color: colors.ctaText },
    optionList: { gap: spacing.xs },
    option: {
      flexDirection: 'row',
      alignItems: 'center',
      paddingVertical: spacing.sm,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    chosenOption: { borderColor: colors.cta, backgroundColor: colors.surfaceListRow },
    optionTexts: { flex: 1, minWidth: 0 },
    optionText: { ...textStyles.bodySmall, color: colors.textPrimary },
    customOptionText: { fontStyle: 'italic' },
    indicator: {
      width: 20,
      height: 20,
      alignItems: 'center',
      justifyContent: 'center',
      marginRight: spacing.xs,
      borderWidth: 1.5,
      borderColor: colors.borderStrong,
    },
    chosenIndicator: { borderColor: colors.cta, backgroundColor: colors.cta },
    input: { ...field, flexGrow: 1, flexShrink: 1, minWidth: 0, maxHeight: 140 },
    planEditor: { ...field, borderRadius: radius.control, fontFamily: monoFont, ...textStyles.footnote },
    send: { width: 44, minHeight: 44, flexGrow: 0, paddingHorizontal: 0 },
    step: {
      gap: spacing.xs,
      padding: spacing.md,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    outlineItem: {
      maxWidth: 200,
      justifyContent: 'center',
      paddingHorizontal: spacing.md,
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    error: { ...textStyles.footnote, color: colors.errorText },
  }
}

/**
 * Whether an entry spreads its base decides what remains of it. The button keeps its centring and
 * pill radius, while secondary starts anew and so loses the chip surface for a border on a
 * transparent ground. The empty customOptionText takes the italics away. Actions stay on one line
 * here, which is why the button may shrink. Entries that are not named, such as option and
 * indicator, are those of the regular form.
 */
export function makeCompanionStyles(colors: Palette): RequestStyles {
  const base = makeRequestStyles(colors)
  // Laid over the title last, so it wins wherever body text and small text set the same property.
  const small = { ...textStyles.bodySmall }
  // Replaces the container radius of the input and gives the risk box a radius, which it lacks in
  // the regular form.
  const control = { borderRadius: radius.control }
  return {
    ...base,
    root: { paddingHorizontal: 0, paddingVertical: spacing.sm },
    headerTitle: { ...base.headerTitle, ...textStyles.caption },
    headerButton: { ...base.headerButton, paddingHorizontal: spacing.sm },
    kind: { ...base.kind, fontWeight: fontWeight.medium },
    cardHeader: { ...base.cardHeader, flexWrap: 'wrap' },
    card: {
      padding: spacing.lg,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    title: { ...base.title, ...small },
    code: { ...base.code, ...control, borderWidth: StyleSheet.hairlineWidth },
    codeText: { ...base.codeText, ...textStyles.footnote },
    actions: { ...base.actions, flexWrap: 'nowrap', justifyContent: 'flex-end' },
    button: {
      ...base.button,
      flexGrow: 0,
      flexShrink: 1,
      maxWidth: '100%',
      minHeight: COMPANION_BUTTON_HEIGHT,
      paddingHorizontal: spacing.md,
      paddingVertical: 0,
    },
    secondary: {
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: 'transparent',
    },
    stackedButton: { alignSelf: 'stretch', maxWidth: '100%', paddingVertical: spacing.xs },
    risk: { ...base.risk, ...control },
    customOptionText: {},
    input: { ...base.input, ...control },
    step: { ...base.step, paddingHorizontal: 0, borderWidth: 0 },
  }
}

/**
 * Passes the maker itself and not its result. Both makers are defined at module level, so the same
 * function is handed over at each drawing until the companion flag in the context changes.
 */
export function useRequestStyles(): RequestStyles {
  return useThemedStyles(useContext(CompanionLookContext).companion ? makeCompanionStyles : makeRequestStyles)
}
