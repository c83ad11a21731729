/*
 * Draws a folder's items in one virtualised FlatList, as a grid of thumbnails or as a list of
 * rows. FolderItems works out columns, cell width and row height from the view and the measured
 * width, then hands each item to a memoised GridCell or ListRow. The fixed heights serve both the
 * styles and the scroll arithmetic, so the two must stay equal. Presses go back to the owner
 * through onOpen and onMenu, and nothing here keeps state of its own.
 */
import { Folder } from 'lucide-react-native'
import { memo, type ReactElement, useCallback } from 'react'
import { FlatList, RefreshControl, StyleSheet, View } from 'react-native'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { shownFileName } from '@/labels/remote-file-names'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { Touchable } from '@/ui/buttons/touchable'
import { FileTypeIcon } from '@/ui/pictures/file-type-icon'
import { Text } from '@/ui/text/text'
import { formatByteSize } from '../kinds/preview-kinds'
import type { BrowsedFolder } from './browsed-folder'
import { type FileBrowserItem, fileMetaLabel } from './file-browser-items'
import { FileThumb } from './file-thumb'

/**
 * These heights are used twice: in createStyles for what is drawn and in getItemLayout for where
 * it is expected. A cell of 176 has to hold the 96 of the thumbnail, its margin and padding, two
 * lines of name and one of details.
 */
const ROW_HEIGHT = 60
const CELL_HEIGHT = 176
const THUMB_HEIGHT = 96
const CELL_WIDTH = 112

/**
 * Replaces each character outside letters, digits, "_", "." and "-" with an underscore, so "my
 * photo.jpg" becomes "my_photo.jpg". Different names can end up alike, so the result suits test
 * IDs but not keys.
 */
export const safeTestName = (name: string): string => name.replace(/[^A-Za-z0-9_.-]/g, '_')

interface FolderItemsProps {
  items: readonly FileBrowserItem[]
  view: 'grid' | 'list'
  width: number
  folder: BrowsedFolder
  transport: MobileTamberTransport
  isRefreshing: boolean
  onRefresh: () => void
  onOpen: (item: FileBrowserItem) => void
  /** A long press. */
  onMenu: (item: FileBrowserItem) => void
  empty?: ReactElement<object>
}

/** All that lies in a folder. Every row is as high as the others, so that ten thousand of them cost no more than a few. */
export function FolderItems(props: FolderItemsProps) {
  const { items, view, width, folder, transport, onOpen, onMenu } = props
  // CELL_WIDTH is the least width aimed at, not the final one: if 374 remains between the side
  // paddings, 374 / 112 gives 3 columns, and cellWidth spreads the rest to about 124.7 each. Very
  // narrow screens still get 2 columns, so a count of 1 means the list.
  const columns = view === 'grid' ? Math.max(2, Math.floor((width - 2 * spacing.sm) / CELL_WIDTH)) : 1
  const height = view === 'grid' ? CELL_HEIGHT : ROW_HEIGHT
  const cellWidth = (width - 2 * spacing.sm) / columns
  // Its identity changes only with what the items are drawn from. An owner that passes new onOpen
  // or onMenu functions on each render would defeat this and the memo of the cells.
  const renderItem = useCallback(
    ({ item }: { item: FileBrowserItem }) =>
      view === 'grid' ? (
        <GridCell {...{ item, transport, folder, onOpen, onMenu }} width={cellWidth} />
      ) : (
        <ListRow {...{ item, onOpen, onMenu }} />
      ),
    [view, transport, folder, onOpen, onMenu, cellWidth],
  )
  // FlatList refuses a changed numColumns while mounted, so the key makes a new list whenever the
  // count changes. With several columns, getItemLayout receives the index of a row, not of an
  // item: grid row 3 starts at 3 * 176 = 528 plus the top padding. The first batch counts rows
  // too, covering 6 * 176 = 1056 or 14 * 60 = 840.
  return (
    <FlatList
      key={columns === 1 ? view : columns}
      data={items}
      numColumns={columns}
      keyExtractor={({ key }) => key}
      getItemLayout={(_, index) => ({ index, length: height, offset: spacing.sm + index * height })}
      contentContainerStyle={{ paddingHorizontal: view === 'grid' ? spacing.sm : 0, paddingVertical: spacing.sm }}
      initialNumToRender={view === 'grid' ? 6 : 14}
      ListEmptyComponent={props.empty}
      refreshControl={<RefreshControl refreshing={props.isRefreshing} onRefresh={props.onRefresh} />}
      renderItem={renderItem}
      testID="files.items"
    />
  )
}

interface ItemProps {
  item: FileBrowserItem
  onOpen: (item: FileBrowserItem) => void
  onMenu: (item: FileBrowserItem) => void
}

const GridCell = memo(function GridCell(
  props: ItemProps & { width: number; folder: BrowsedFolder; transport: MobileTamberTransport },
) {
  // The last line shows a file's size; folders, and files whose size formats to nothing, fall back
  // to fileMetaLabel.
  const { item, width, folder, transport, onOpen, onMenu } = props
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable
      accessibilityLabel={useItemLabel(item)}
      onPress={() => onOpen(item)}
      onLongPress={() => onMenu(item)}
      style={[styles.cell, { width }]}
      testID={`files.cell.${safeTestName(item.name)}`}
    >
      <View style={styles.thumb}>
        <FileThumb item={item} folder={folder} transport={transport} />
      </View>
      <Text numberOfLines={2} style={styles.cellName}>
        {shownFileName(item.name)}
      </Text>
      <Text numberOfLines={1} style={styles.meta}>
        {(item.kind === 'file' && formatByteSize(item.sizeBytes)) || fileMetaLabel(item)}
      </Text>
    </Touchable>
  )
})

const ListRow = memo(function ListRow({ item, onOpen, onMenu }: ItemProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable
      accessibilityLabel={useItemLabel(item)}
      onPress={() => onOpen(item)}
      onLongPress={() => onMenu(item)}
      style={styles.row}
      testID={`files.row.${safeTestName(item.name)}`}
    >
      {item.kind === 'dir' ? (
        <Folder size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      ) : (
        <FileTypeIcon name={item.name} size={iconSize.lg} />
      )}
      <View style={styles.rowTexts}>
        <Text numberOfLines={1} style={styles.rowName}>
          {shownFileName(item.name)}
        </Text>
        <Text numberOfLines={1} style={styles.meta}>
          {fileMetaLabel(item)}
        </Text>
      </View>
      {item.kind === 'dir' ? <Chevron direction="right" /> : null}
    </Touchable>
  )
})

/**
 * A hook, because it reads the translation: both item components call it unconditionally on every
 * render, inside their JSX.
 */
function useItemLabel({ kind, name }: FileBrowserItem): string {
  const { t } = useTranslation()
  return t(kind === 'dir' ? 'files.browser.a11yOpenFolder' : 'files.browser.a11yPreviewFile', { name })
}

/**
 * The row's height includes its hairline border, so rows stay exactly ROW_HEIGHT apart. The
 * minWidth of 0 lets a long name shrink and be cut off instead of pushing the chevron out.
 */
const createStyles = (colors: Palette) =>
  ({
    cell: { height: CELL_HEIGHT, alignItems: 'center', padding: spacing.xs },
    thumb: {
      alignSelf: 'stretch',
      height: THUMB_HEIGHT,
      alignItems: 'center',
      justifyContent: 'center',
      marginBottom: spacing.xs,
    },
    cellName: { ...textStyles.caption, fontWeight: fontWeight.medium, textAlign: 'center', color: colors.textPrimary },
    meta: { ...textStyles.caption, color: colors.textSecondary },
    row: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      height: ROW_HEIGHT,
      paddingHorizontal: spacing.lg,
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderBottomColor: colors.border,
    },
    rowTexts: { flex: 1, minWidth: 0 },
    rowName: { ...textStyles.bodySmall, color: colors.textPrimary },
  }) as const
