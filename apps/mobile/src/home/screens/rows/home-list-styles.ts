/*
 * Builds the look of the home's rows as one record of styles for a given palette. The styles are
 * made to be layered: a row starts from a base such as sessionListRow and lists its variants after
 * it, and since later entries of a style array win, an indent, a hover tint or a selection must
 * follow the base to show. Row heights come from the constants of the list's entries and not from
 * the content, so larger text or padding does not make a row grow but has to fit within them.
 */
import { StyleSheet } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { fontWeight, iconSize, lineHeight, navigationChrome, radius, spacing, textStyles } from '@/theme/tokens'
import { HOME_FOLDER_HEIGHT, HOME_SINGLE_LINE_HEIGHT, HOME_TWO_LINE_HEIGHT } from '../list/home-list-entries'

/** How long a finger rests on a task before its actions open. */
export const SESSION_ROW_LONG_PRESS_MS = 400

/**
 * The size is both width and height of the draft badge, and beyond is how far it juts out of its
 * parent on the right and at the bottom. The style negates beyond, so 3 becomes right -3 and
 * bottom -3: of the 12 points in each direction, 9 lie over the parent and 3 outside it. The badge
 * is placed absolutely and so takes no room in the row, but a parent that clips its content would
 * cut off the part that juts out. Its fill is the plain surface colour, which separates it from
 * the mark beneath.
 */
const DRAFT_MARK = { size: 12, beyond: 3 }

/** The measures that all rows of task lists share. */
export const homeListStyles = (colors: Palette) =>
  ({
    sessionListRow: {
      height: HOME_TWO_LINE_HEIGHT,
      flexDirection: 'row',
      gap: spacing.md,
      paddingLeft: spacing.md,
      backgroundColor: colors.surface,
    },
    sessionListRowSingleLine: { height: HOME_SINGLE_LINE_HEIGHT },
    sessionListRowIndented: { paddingLeft: spacing.md + spacing.lg },
    sessionListRowDeepIndented: { paddingLeft: spacing.md + 2 * spacing.lg },
    /** Under a mouse: tinted, where smaller controls turn paler. */
    sessionListRowHovered: { opacity: 1, backgroundColor: colors.surfaceListRow },
    sessionListRowSelected: { backgroundColor: colors.surfaceListExpanded },
    sessionIconCell: { width: 24, alignItems: 'center', paddingTop: 22 },
    sessionIconCellSingleLine: { paddingTop: 0, justifyContent: 'center' },
    sessionListContent: {
      flex: 1,
      minWidth: 0,
      paddingVertical: spacing.sm,
      paddingRight: spacing.lg,
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderBottomColor: colors.border,
    },
    sessionListContentSingleLine: { justifyContent: 'center' },
    sessionListContentNoDivider: { borderBottomColor: 'transparent' },
    sessionTitleRow: { height: 30, flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    sessionStatusMark: { width: 24, height: 24, alignItems: 'center', justifyContent: 'center' },
    sessionDraftIndicator: {
      position: 'absolute',
      right: -DRAFT_MARK.beyond,
      bottom: -DRAFT_MARK.beyond,
      width: DRAFT_MARK.size,
      height: DRAFT_MARK.size,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      backgroundColor: colors.surface,
    },
    sessionTitleCluster: { flex: 1, minWidth: 0, flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
    sessionTitle: {
      ...textStyles.subtitle,
      flexShrink: 1,
      fontWeight: fontWeight.medium,
      color: colors.textPrimary,
    },
    sessionPreviewRow: {
      height: lineHeight.subtitle,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm,
    },
    sessionPreview: { ...textStyles.bodySmall, flex: 1, minWidth: 0, color: colors.textSecondary },
    sessionPreviewWaiting: { color: colors.textPrimary },
    sessionTrailingIcons: { flexShrink: 0, flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
    sessionTime: { ...textStyles.footnote, flexShrink: 0, color: colors.textSecondary },
    projectRow: {
      height: HOME_FOLDER_HEIGHT,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm,
      // Nearer to its tasks than to those above.
      paddingTop: spacing.sm,
      paddingRight: spacing.lg,
      backgroundColor: colors.surface,
    },
    projectRowWithAction: { paddingRight: navigationChrome.target },
    projectAction: {
      position: 'absolute',
      top: spacing.sm,
      bottom: 0,
      // Its icon ends where the tasks' times do.
      right: spacing.lg - (navigationChrome.target - iconSize.md) / 2,
      width: navigationChrome.target,
      alignItems: 'center',
      justifyContent: 'center',
    },
    /** The chevron's tip meets the margin, and the title stands where the tasks' titles begin. */
    projectMarks: { width: 40, paddingLeft: 11, flexDirection: 'row', alignItems: 'center' },
    projectLabel: { flex: 1, minWidth: 0, flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    projectTitle: { ...textStyles.body, flexShrink: 1, color: colors.textSecondary },
    projectCount: { ...textStyles.footnote, flexShrink: 0, color: colors.textSecondary },
  }) as const
