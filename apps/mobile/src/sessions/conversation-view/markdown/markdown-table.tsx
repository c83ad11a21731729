import { memo } from 'react'
import { ScrollView, StyleSheet, View } from 'react-native'
import { withKeys } from '@/lib/with-keys'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import type { MessageContentLayout } from '../../message-content-layout'
import type { MobileMarkdownCell, MobileMarkdownTable } from '../../rich-text/markdown/markdown-model'
import { sameElementRefs } from '../../store/record-equality'
import { MarkdownInlines } from './markdown-inlines'
import { buildMobileMarkdownTableColumnWidths } from './markdown-table-widths'
import { SelectionMenuText } from './selection-menu-text'

interface MarkdownTableProps {
  block: MobileMarkdownTable
  layout: MessageContentLayout
  selectable: boolean
}

export function MarkdownTable({ block, layout, selectable }: MarkdownTableProps) {
  const styles = useThemedStyles(createStyles)
  const rows = block.rows.map(({ cells }) => cells)
  const widths = buildMobileMarkdownTableColumnWidths({
    header: block.header,
    rows,
    availableWidth: layout.markdownTableAvailableWidth,
    minWidth: layout.markdownTableCellMinWidth,
  })
  return (
    <ScrollView horizontal contentContainerStyle={{ flexGrow: 1 }} style={styles.frame}>
      <View style={{ flexGrow: 1 }}>
        <TableLine isHeader cells={block.header} selectable={selectable} widths={widths} />
        {withKeys(rows, () => 'row').map(({ key, item }) => (
          <TableLine key={key} cells={item} selectable={selectable} widths={widths} />
        ))}
      </View>
    </ScrollView>
  )
}

interface TableLineProps {
  isHeader?: boolean
  cells: readonly MobileMarkdownCell[]
  selectable: boolean
  widths: readonly number[]
}

/** While a table is written, the lines above keep their cells and mostly their widths. */
const TableLine = memo(
  function TableLine({ isHeader = false, cells, selectable, widths }: TableLineProps) {
    const styles = useThemedStyles(createStyles)
    return (
      <View style={[styles.row, isHeader && styles.header]}>
        {withKeys(widths, () => 'column').map(({ key, item: width }, column) => (
          <View key={key} style={[styles.cell, { width }]}>
            <SelectionMenuText selectable={selectable} style={[styles.text, isHeader && styles.heading]}>
              <MarkdownInlines inlines={cells[column] ?? []} />
            </SelectionMenuText>
          </View>
        ))}
      </View>
    )
  },
  (before, after) =>
    before.cells === after.cells &&
    before.selectable === after.selectable &&
    sameElementRefs(before.widths, after.widths),
)

const createStyles = (colors: Palette) =>
  ({
    frame: {
      flexGrow: 0,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    row: { flexDirection: 'row', borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.border },
    header: { borderTopWidth: 0, backgroundColor: colors.surfaceListRow },
    cell: { flexGrow: 1, paddingHorizontal: spacing.md, paddingVertical: spacing.sm },
    text: { ...textStyles.footnote, color: colors.textPrimary },
    heading: { fontWeight: fontWeight.semibold },
  }) as const
