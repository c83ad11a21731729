import { ScrollView, StyleSheet, View } from 'react-native'
import { withKeys } from '@/lib/with-keys'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { buildMobileMarkdownTableColumnWidths } from '../../markdown-table-widths'
import type { MessageContentLayout } from '../../message-content-layout'
import type { MobileMarkdownCell, MobileMarkdownTable } from '../../rich-text/markdown/markdown-model'
import { MarkdownInlines } from './markdown-inlines'

interface MarkdownTableProps {
  block: MobileMarkdownTable
  layout: MessageContentLayout
}

export function MarkdownTable({ block, layout }: MarkdownTableProps) {
  const styles = useThemedStyles(createStyles)
  const rows = block.rows.map(({ cells }) => cells)
  const widths = buildMobileMarkdownTableColumnWidths({
    header: block.header,
    rows,
    availableWidth: layout.markdownTableAvailableWidth,
    minWidth: layout.markdownTableCellMinWidth,
  })
  const line = (cells: readonly MobileMarkdownCell[], isHeader: boolean) =>
    withKeys(widths, () => 'column').map(({ key, item: width }, column) => (
      <View key={key} style={[styles.cell, { width }]}>
        <Text selectable style={[styles.text, isHeader && styles.heading]}>
          <MarkdownInlines inlines={cells[column] ?? []} />
        </Text>
      </View>
    ))
  return (
    <ScrollView horizontal contentContainerStyle={{ flexGrow: 1 }} style={styles.frame}>
      <View style={{ flexGrow: 1 }}>
        <View style={[styles.row, styles.header]}>{line(block.header, true)}</View>
        {withKeys(rows, () => 'row').map(({ key, item }) => (
          <View key={key} style={styles.row}>
            {line(item, false)}
          </View>
        ))}
      </View>
    </ScrollView>
  )
}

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
