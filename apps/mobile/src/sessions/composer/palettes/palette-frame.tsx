/*
 * Draws a list of rows, or one line of status in their place, and lets the editor's keys move
 * through the rows while the user goes on typing. The frame settles which rows are shown,
 * `useMarkedRow` registers a listener with the editor and returns the marked place, and the frame
 * highlights that row and scrolls to it. Focus stays in the editor, so the mark is plain state
 * here and not the system's focus.
 */
import { type ComponentRef, type ReactNode, type RefObject, useEffect, useRef, useState } from 'react'
import { ScrollView, StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import type { ComposerEditorHandle } from '../editor/composer-editor'

export interface PaletteRow {
  /** Names the row as long as the list is open. */
  id: string
  accessibilityLabel: string
  onPress: () => void
  primary: string
  secondary: string
  leading?: ReactNode
  testID?: string
}

interface FrameProps {
  rows: readonly PaletteRow[]
  /** Where the user is writing: its Enter chooses, its arrows lead through the rows. */
  field: RefObject<ComposerEditorHandle | null>
  emptyText: string
  errorText?: string | null
  loading?: boolean
  maxHeight?: number
  testID?: string
}

const MAX_HEIGHT = 260
/**
 * Serves both as the least height of a row and as the step for scrolling; rows that grow taller
 * would be scrolled to the wrong place.
 */
const ROW_HEIGHT = 44

/** The list that opens above the composer and finishes what is being written. */
export function ComposerPaletteFrame(props: FrameProps) {
  const { field, emptyText, errorText, loading, maxHeight = MAX_HEIGHT, testID } = props
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Loading goes before an error, and an error before the empty text. While a status is shown the
  // rows are emptied, which also releases the editor's keys.
  const status = loading
    ? t('session.common.paletteLoading')
    : (errorText ?? (props.rows.length === 0 ? emptyText : null))
  const rows = status ? [] : props.rows
  const marked = useMarkedRow(rows, field)
  const list = useRef<ComponentRef<typeof ScrollView>>(null)
  // Leaves the row before the marked one in view: for place 3 the offset is (3 - 1) * 44 = 88.
  useEffect(() => list.current?.scrollTo({ y: (marked - 1) * ROW_HEIGHT, animated: false }), [marked])
  return (
    <View style={[styles.frame, { maxHeight }]} testID={testID}>
      {status ? (
        <View style={styles.status}>
          {loading ? <Spinner /> : null}
          <Text accessibilityLiveRegion="polite" style={styles.statusText}>
            {status}
          </Text>
        </View>
      ) : (
        <ScrollView ref={list} keyboardShouldPersistTaps="handled" nestedScrollEnabled>
          {rows.map((row, at) => (
            <ComposerPaletteRow key={row.id} {...row} isMarked={at === marked} />
          ))}
        </ScrollView>
      )}
    </View>
  )
}

/** The place of the row that Enter chooses: the first, until the arrows lead to another. */
function useMarkedRow(rows: readonly PaletteRow[], field: FrameProps['field']): number {
  // Remembers the id and not the place, so the mark stays with its row when the query changes the
  // list. An id that has dropped out gives -1, which becomes the first row.
  const [chosen, choose] = useState<string | null>(null)
  const marked = Math.max(
    0,
    rows.findIndex(({ id }) => id === chosen),
  )
  // The listener reads rows and mark through this ref, so it need not be registered again with
  // each change of the list and never acts on rows from an old render.
  const latest = useRef({ rows, marked })
  latest.current = { rows, marked }
  const isOpen = rows.length > 0
  useEffect(() => {
    const editor = field.current
    // With no rows nothing is registered, and the editor keeps its keys.
    if (!isOpen || !editor) return
    editor.leadList((key) => {
      const { rows, marked } = latest.current
      if (key === 'choose') {
        rows[marked]?.onPress()
        return
      }
      // Goes round at both ends. Adding the length keeps the remainder from turning negative: one
      // back from the first of 3 rows is (0 - 1 + 3) % 3 = 2.
      const next = (marked + (key === 'next' ? 1 : -1) + rows.length) % rows.length
      // Enter may come before the mark has been drawn.
      latest.current = { rows, marked: next }
      choose(rows[next]?.id ?? null)
    })
    // Without this the editor would keep a listener that still holds the last rows after the list
    // is gone, and Enter could choose one of them.
    return () => editor.leadList(null)
  }, [isOpen, field])
  return marked
}

function ComposerPaletteRow({ isMarked, ...row }: PaletteRow & { isMarked: boolean }) {
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable
      accessibilityLabel={row.accessibilityLabel}
      accessibilityState={{ selected: isMarked }}
      onPress={row.onPress}
      style={[styles.row, isMarked && styles.marked]}
      testID={row.testID}
    >
      {row.leading}
      <Text numberOfLines={1} style={styles.primary}>
        {row.primary}
      </Text>
      <Text numberOfLines={1} style={styles.secondary}>
        {row.secondary}
      </Text>
    </Touchable>
  )
}

/**
 * The primary text does not shrink but stops at 60% of the width; the secondary takes the rest and
 * is cut short first, which `minWidth: 0` permits.
 */
const createStyles = (colors: Palette) =>
  ({
    frame: {
      marginBottom: spacing.sm,
      paddingVertical: spacing.xs,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radius.container,
      backgroundColor: colors.surfaceElevated,
      overflow: 'hidden',
    },
    status: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm,
      minHeight: 44,
      paddingHorizontal: spacing.lg,
    },
    statusText: { ...textStyles.footnote, color: colors.textSecondary, flexShrink: 1 },
    row: {
      minHeight: ROW_HEIGHT,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      paddingHorizontal: spacing.lg,
    },
    marked: { backgroundColor: colors.surfaceChip },
    primary: {
      ...textStyles.bodySmall,
      fontWeight: fontWeight.medium,
      color: colors.textPrimary,
      flexShrink: 0,
      maxWidth: '60%',
    },
    secondary: { ...textStyles.footnote, color: colors.textSecondary, flex: 1, minWidth: 0, textAlign: 'right' },
  }) as const
