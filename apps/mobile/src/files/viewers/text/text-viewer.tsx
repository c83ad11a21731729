/*
 * Draws a text in a fixed-width font as a vertical list of blocks inside a horizontal scroller.
 * textRows cuts the text, and heights, offsets and widths are then computed from its row and
 * column counts times the text scale, so no block has to be measured. The outer view reports its
 * size first, and the list is mounted only after that. When the list is laid out it jumps to the
 * target line, and the block that holds this line paints a bar behind it.
 */
import { type ComponentRef, memo, useMemo, useRef, useState } from 'react'
import { FlatList, ScrollView, View } from 'react-native'
import { useTextScale } from '@/platform/screen/text-size'
import { HighlightedCodeText } from '@/sessions/conversation-view/markdown/highlighted-code'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { monoFont, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { type TextBlock, textRows } from './text-rows'

/**
 * The geometry is taken from the same footnote style that the numbers and the code are drawn with;
 * if one changes alone, rows and offsets drift apart.
 */
const { fontSize, lineHeight } = textStyles.footnote
/** Of a letter in the font of code. */
const COLUMN_WIDTH = fontSize * 0.6
/**
 * Rows left in sight above the target: a target in row 100 scrolls to where row 97 would begin.
 */
const ABOVE_TARGET = 3

interface TextViewerProps {
  text: string
  /** Its ending names the language. */
  name: string
  /** The line to begin with, from 1. */
  targetLine?: number
}

/** A text as it stands in its file, with its lines numbered. Only the part in sight is drawn. */
export function TextViewer({ text, name, targetLine }: TextViewerProps) {
  const styles = useThemedStyles(createStyles)
  const scale = useTextScale()
  const rowHeight = lineHeight * scale
  // Cutting walks the whole text, and the blocks must stay the same objects between renders for
  // the memo of Block to work.
  const rows = useMemo(() => textRows(text), [text])
  const target = targetLine ? rows.rowOfLine(targetLine) : null
  const [size, setSize] = useState<{ width: number; height: number } | null>(null)
  const list = useRef<ComponentRef<typeof FlatList<TextBlock>>>(null)
  // Room for the digits of the last line number: 1200 lines need four columns. The right padding
  // of the numbers column is part of this width.
  const numbersWidth = String(rows.lineCount).length * COLUMN_WIDTH * scale + spacing.lg + spacing.md
  const textWidth = (rows.columns + 2) * COLUMN_WIDTH * scale
  // "Main.TS" gives "ts"; a name without a dot gives undefined.
  const language = name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toLowerCase() : undefined
  return (
    <View onLayout={({ nativeEvent }) => setSize(nativeEvent.layout)} style={{ flex: 1 }} testID="filePreview.text">
      {size ? (
        <ScrollView horizontal contentContainerStyle={{ minWidth: '100%' }}>
          <FlatList
            ref={list}
            data={rows.blocks}
            keyExtractor={({ key }) => key}
            getItemLayout={(_, index) => {
              // The offset has to include the top padding of the content, or every block would be
              // placed too high by that much. A block that starts at row 80 lies 80 row heights
              // below the padding.
              const block = rows.blocks[index] as TextBlock
              const offset = spacing.md + block.firstRow * rowHeight
              return { index, length: block.rowCount * rowHeight, offset }
            }}
            initialNumToRender={2}
            windowSize={5}
            contentContainerStyle={styles.content}
            onLayout={() => {
              // Row 0 needs no jump, as the list starts there. This works before the target block
              // is drawn, because getItemLayout gives its place.
              if (target) list.current?.scrollToOffset({ offset: (target - ABOVE_TARGET) * rowHeight, animated: false })
            }}
            renderItem={({ item }) => (
              <Block
                block={item}
                language={language}
                numbersWidth={numbersWidth}
                targetTop={
                  target !== null && target >= item.firstRow && target < item.firstRow + item.rowCount
                    ? (target - item.firstRow) * rowHeight
                    : null
                }
                rowHeight={rowHeight}
              />
            )}
            style={{ width: Math.max(size.width, numbersWidth + textWidth), height: size.height }}
          />
        </ScrollView>
      ) : null}
    </View>
  )
}

interface BlockProps {
  block: TextBlock
  language?: string
  numbersWidth: number
  rowHeight: number
  /** Where the line stands that was looked for. */
  targetTop: number | null
}

/**
 * Its height must equal what getItemLayout answers for the same block. Only the block with the
 * target gets a number for targetTop, so the others keep equal props and are not drawn again when
 * the target moves.
 */
const Block = memo(function Block({ block, language, numbersWidth, rowHeight, targetTop }: BlockProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <View style={[styles.block, { height: block.rowCount * rowHeight }]}>
      {targetTop === null ? null : (
        <View style={[styles.target, { top: targetTop, height: rowHeight }]} testID="filePreview.targetLine" />
      )}
      <Text aria-hidden selectable={false} style={[styles.numbers, { width: numbersWidth }]}>
        {block.numbers}
      </Text>
      <Text selectable style={styles.code}>
        <HighlightedCodeText text={block.text} language={language} />
      </Text>
    </View>
  )
})

/**
 * Numbers and code share one base style, so that each number stands beside its row.
 */
const createStyles = (colors: Palette) => {
  const code = { ...textStyles.footnote, fontFamily: monoFont } as const
  return {
    content: { paddingVertical: spacing.md },
    block: { flexDirection: 'row' },
    numbers: { ...code, paddingRight: spacing.md, textAlign: 'right', userSelect: 'none', color: colors.textTertiary },
    code: { ...code, flex: 1, color: colors.textPrimary },
    target: { position: 'absolute', left: 0, right: 0, backgroundColor: colors.surfaceListExpanded },
  } as const
}
