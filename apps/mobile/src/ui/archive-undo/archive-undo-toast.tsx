/*
 * Shows the notice of an archived task with a button to undo it, floating over the app or inside a
 * screen's layout. Host and slot read the same stores: an active slot claims the toast, and the
 * host then draws nothing but still runs the timer. A press clears the notice and then calls its
 * undo. The host has to stay mounted for notices to expire, since a slot has no timer.
 */
import { useEffect, useLayoutEffect } from 'react'
import { StyleSheet, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, lineHeight, radius, spacing, typeScale } from '@/theme/tokens'
import { Touchable } from '../buttons/touchable'
import { Text } from '../text/text'
import {
  ARCHIVE_UNDO_MS,
  type ArchiveUndoNotice,
  archiveUndo,
  claimArchiveUndo,
  clearArchiveUndo,
  undoArchive,
} from './archive-undo-notice'

/** Floats the toast above the bottom of the app, and ends it when its time is over, whoever draws it. */
export function TaskArchiveUndoHost() {
  const styles = useThemedStyles(createStyles)
  const { bottom } = useSafeAreaInsets()
  const notice = useStore(archiveUndo.notice)
  const claimed = useStore(archiveUndo.slots).length > 0
  // Stands before the early return, so time also runs out while a slot draws the toast. A newer
  // notice cancels the old timer and gets its own full time: one shown 5 seconds after the first
  // lasts until second 13.
  useEffect(() => {
    if (!notice) return
    const timer = setTimeout(() => clearArchiveUndo(notice.id), ARCHIVE_UNDO_MS)
    return () => clearTimeout(timer)
  }, [notice])
  if (!notice || claimed) return null
  // The wrapper spans the whole width; box-none lets touches beside the toast reach what lies
  // beneath. With a bottom inset of 34 it sits 34 + 16 = 50 above the edge.
  return (
    <View pointerEvents="box-none" style={[styles.floating, { bottom: bottom + spacing.lg }]}>
      <Toast notice={notice} />
    </View>
  )
}

/** A place in a screen's own layout; while active it takes the toast from the host. */
export function TaskArchiveUndoSlot({ active }: { active: boolean }) {
  const styles = useThemedStyles(createStyles)
  const notice = useStore(archiveUndo.notice)
  // A layout effect claims the toast before the screen is painted, so it isn't seen in both
  // places. The function it returns gives up the claim when the slot turns inactive or unmounts.
  useLayoutEffect(() => (active ? claimArchiveUndo() : undefined), [active])
  if (!active || !notice) return null
  return (
    <View pointerEvents="box-none" style={styles.inLayout}>
      <Toast notice={notice} />
    </View>
  )
}

/**
 * The button undoes the notice it was drawn with, even if the store has moved on to another by the
 * time of the press.
 */
function Toast({ notice }: { notice: ArchiveUndoNotice }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  return (
    <View accessibilityLiveRegion="polite" style={styles.toast} testID="taskArchiveUndo">
      <Text numberOfLines={1} style={styles.text}>
        {t('plugins.taskArchive.archived', { title: notice.title })}
      </Text>
      <Touchable
        accessibilityLabel={t('plugins.taskArchive.undo')}
        hitSlop={spacing.sm}
        onPress={() => undoArchive(notice)}
        style={styles.undo}
      >
        <Text style={styles.undoLabel}>{t('plugins.taskArchive.undo')}</Text>
      </Touchable>
    </View>
  )
}

/**
 * The toast fills the width up to 480, and its wrapper centres it on wider screens. The text takes
 * the free space and is cut to one line, while the undo button never shrinks.
 */
const createStyles = (colors: Palette) =>
  ({
    floating: { position: 'absolute', left: 0, right: 0, alignItems: 'center', paddingHorizontal: spacing.lg },
    inLayout: { alignItems: 'center', paddingHorizontal: spacing.lg, marginBottom: spacing.md },
    toast: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      width: '100%',
      maxWidth: 480,
      paddingLeft: spacing.lg,
      paddingRight: spacing.sm,
      paddingVertical: spacing.xs,
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    text: { flex: 1, fontSize: typeScale.footnote, lineHeight: lineHeight.caption, color: colors.textPrimary },
    undo: {
      flexShrink: 0,
      minHeight: 36,
      justifyContent: 'center',
      paddingHorizontal: spacing.md,
      borderRadius: radius.pill,
    },
    undoLabel: { fontSize: typeScale.footnote, fontWeight: fontWeight.medium, color: colors.cta },
  }) as const
