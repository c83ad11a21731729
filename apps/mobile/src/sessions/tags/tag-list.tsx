/*
 * Lists the editor's catalogue with one row per tag and a last row that asks for a new one. Rows
 * draw from the editor's store, so a tick or a new order appears when that state changes, not when
 * a row is tapped. A drag starts in a row's handle, which reports the finger to the shared drag
 * object, and the values of that object move the rows.
 */
import { Pencil, Plus } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTaskTagName } from '@/labels/tasks/tag-face'
import type { TaskTag } from '@/labels/tasks/task-tags'
import { useStore } from '@/lib/use-store'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { Text } from '@/ui/text/text'
import { TAG_ROW_HEIGHT } from './tag-landing'
import { TagDragHandle, TagSortRow } from './tag-sort-row'
import { TagSwatch } from './tag-swatch'
import type { TaskTagsEditor } from './task-tags-editor'
import type { TagDrag } from './use-tag-drag'

interface ListProps {
  editor: TaskTagsEditor
  /**
   * One object for the whole list: the carried row and those that make room must read the same
   * values.
   */
  drag: TagDrag
  isLocked: boolean
  /** Null asks for a new one. */
  onEdit(tag: TaskTag | null): void
}

/** All tags of the computer; those of the task are ticked. */
export function TagList({ editor, drag, isLocked, onEdit }: ListProps) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  // The two lists are matched by id, as they may hold different objects for one tag. While an
  // error is set, an empty catalogue shows neither the loading nor the empty text.
  const { catalogue, own, isLoaded, error } = useStore(editor.state)
  return (
    <View testID="taskTags.list">
      {catalogue.map((tag, index) => (
        <TagRow
          key={tag.id}
          {...{ tag, index, drag, editor, isLocked, onEdit }}
          attached={own.some(({ id }) => id === tag.id)}
        />
      ))}
      {catalogue.length === 0 && !error ? (
        <ContextSheetNote text={t(isLoaded ? 'taskTags.empty' : 'taskTags.loading')} />
      ) : null}
      <ContextSheetRow
        disabled={isLocked}
        icon={
          <View style={catalogue.length > 0 && underSwatches}>
            <Plus size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
          </View>
        }
        label={t('taskTags.add')}
        onPress={() => onEdit(null)}
        testID="taskTags.add"
      />
    </View>
  )
}

interface RowProps extends ListProps {
  tag: TaskTag
  /**
   * The place in the catalogue. A step from the handle asks for the index plus or minus one; at
   * the ends the editor ignores it, as when row 0 moved up asks for -1.
   */
  index: number
  attached: boolean
}

/**
 * Swatch and name both toggle the tag. The name is hidden from screen readers and left out of the
 * tab order, so that they meet a single toggle, the swatch, which carries the name as its label.
 */
function TagRow({ tag, index, attached, editor, drag, isLocked, onEdit }: RowProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const name = useTaskTagName()(tag)
  // The promise can be dropped: the editor catches a failed request and puts it into its state as
  // an error.
  const toggle = () => void editor.toggle(tag)
  return (
    <TagSortRow index={index} {...drag}>
      <TagDragHandle
        label={t('taskTags.reorderLabel', { name })}
        hint={t('taskTags.reorderHint')}
        disabled={isLocked}
        dragY={drag.dragY}
        onStart={(absoluteY) => drag.start(tag.id, absoluteY)}
        onMove={drag.move}
        onEnd={drag.end}
        onStep={(step) => void editor.reorder(tag.id, index + step)}
      />
      <Touchable
        accessibilityLabel={name}
        accessibilityState={{ selected: attached }}
        disabled={isLocked}
        onPress={toggle}
        testID={`taskTags.toggle.${tag.id}`}
        style={styles.target}
      >
        <TagSwatch color={tag.color} checked={attached} />
      </Touchable>
      <Touchable aria-hidden tabIndex={-1} disabled={isLocked} onPress={toggle} style={styles.name}>
        <Text numberOfLines={1} style={styles.nameText}>
          {name}
        </Text>
      </Touchable>
      <Touchable
        accessibilityLabel={t('taskTags.editLabel', { name })}
        disabled={isLocked}
        onPress={() => onEdit(tag)}
        testID={`taskTags.edit.${tag.id}`}
        style={styles.target}
      >
        <Pencil size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      </Touchable>
    </TagSortRow>
  )
}

/** Puts an icon, and with it the words beside it, into the columns of the tags. */
const underSwatches = { marginLeft: TAG_ROW_HEIGHT + (iconSize.md - iconSize.lg) / 2 }

/**
 * Counting the row's negative margin, the swatch's centre lies at 44 + iconSize.md / 2 from the
 * list's side. The indent above gives a larger icon that starts at that side the same centre, so a
 * change to the target's width must be made there too.
 */
const createStyles = (colors: Palette) =>
  ({
    target: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' },
    name: { flex: 1, minWidth: 0, height: 44, justifyContent: 'center' },
    nameText: { ...textStyles.body, fontWeight: fontWeight.medium, color: colors.textPrimary },
  }) as const
