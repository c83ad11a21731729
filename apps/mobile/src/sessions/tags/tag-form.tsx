/*
 * Edits one tag, or makes a new one, through the editor it is given. Name and colour are local
 * drafts until save, which has three ways to go: put a tag that already has this name on the task,
 * update the tag being edited, or create one. Deleting first asks the computer for a count of
 * tasks, then the user for consent. After a request that fails, onDone is not called, so the form
 * stays with its drafts.
 */
import { Trash2 } from 'lucide-react-native'
import { useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTaskTagName } from '@/labels/tasks/tag-face'
import { TASK_TAG_COLORS, type TaskTag } from '@/labels/tasks/task-tags'
import { useStore } from '@/lib/use-store'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Touchable } from '@/ui/buttons/touchable'
import { ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { ContextSheetTextField } from '@/ui/context-sheet/context-sheet-text-field'
import { showConfirm } from '@/ui/sheets/confirm'
import { Text } from '@/ui/text/text'
import { TagSwatch } from './tag-swatch'
import type { TaskTagsEditor } from './task-tags-editor'

const MAX_NAME = 80

interface FormProps {
  editor: TaskTagsEditor
  /** Null for a new one. */
  tag: TaskTag | null
  readOnly: boolean
  onDone(): void
}

/** A tag's name and colour. */
export function TagForm({ editor, tag, readOnly, onDone }: FormProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const nameOf = useTaskTagName()
  const { catalogue, own, supportedColors, isBusy } = useStore(editor.state)
  // Kept as state, this stays the name the form opened with, even if the catalogue changes
  // meanwhile. Save hands it to the editor, which compares it with the typed name to see whether
  // the user changed it.
  const [shownName] = useState(tag ? nameOf(tag) : '')
  const [name, setName] = useState(shownName)
  // A tag stored as 'none' starts with white selected. The editor knows this pair and leaves the
  // colour out of the update when the computer does not support white.
  const [color, setColor] = useState(tag ? (tag.color === 'none' ? 'white' : tag.color) : 'blue')
  const isLocked = readOnly || isBusy
  // Trimmed and lower-cased, so " Night " finds a tag called "night". Nothing but spaces gives an
  // empty string, which matches no tag and disables the save button.
  const wanted = name.trim().toLowerCase()
  // Who types the name of a tag that exists means that one.
  const existing = tag || !wanted ? undefined : catalogue.find((one) => nameOf(one).toLowerCase() === wanted)

  const save = async () => {
    if (existing) {
      // Toggling a tag that is already on the task would take it off, so in that case the form
      // just closes.
      const isOwn = own.some(({ id }) => id === existing.id)
      if (isOwn || (await editor.toggle(existing))) onDone()
    } else if (tag ? await editor.update(tag, shownName, name, color) : await editor.create(name, color)) onDone()
  }
  const remove = async () => {
    if (!tag) return
    const count = await editor.countTasks(tag)
    // Null stands for a failed request as well as for an answer without a count. Without a number
    // to show there is no question and no delete; 0 still goes on to the question.
    if (count === null) return
    const agreed = await showConfirm({
      title: t('taskTags.delete'),
      message: t('taskTags.deleteConfirm', { name: shownName, count }),
      cancelLabel: t('taskTags.cancel'),
      confirmLabel: t('taskTags.delete'),
      ...{ destructive: true, cancelable: true },
    })
    if (agreed && (await editor.remove(tag))) onDone()
  }
  return (
    <View style={styles.form}>
      <Text style={styles.label}>{t('taskTags.name')}</Text>
      <ContextSheetTextField
        autoFocus
        accessibilityLabel={t('taskTags.name')}
        disabled={isLocked}
        maxLength={MAX_NAME}
        value={name}
        onChange={setName}
        testID="taskTags.nameInput"
      />
      <Text style={styles.label}>{t('taskTags.color')}</Text>
      <View style={styles.colors}>
        {TASK_TAG_COLORS.map((one) => {
          // A colour the computer does not support stays in the grid, faded and disabled, so the
          // grid keeps its layout.
          const isSupported = supportedColors.includes(one)
          return (
            <Touchable
              key={one}
              accessibilityLabel={t(`taskTags.${one}`)}
              accessibilityState={{ selected: color === one }}
              disabled={isLocked || existing !== undefined || !isSupported}
              disabledStyle={isSupported ? undefined : styles.unsupported}
              onPress={() => setColor(one)}
              testID={`taskTags.color.${one}`}
              style={styles.color}
            >
              <TagSwatch size={24} color={one} checked={(existing?.color ?? color) === one} />
            </Touchable>
          )
        })}
      </View>
      <Text style={styles.note}>{t(tag ? 'taskTags.editHint' : 'taskTags.addHint')}</Text>
      <MainWindowActionButton
        action={{
          label: t(tag ? 'taskTags.save' : 'taskTags.create'),
          ...{ tone: 'primary', busy: isBusy, disabled: isLocked || !wanted, onPress: () => void save() },
          testID: 'taskTags.save',
        }}
      />
      {tag ? (
        <ContextSheetRow
          destructive
          disabled={isLocked}
          icon={<Trash2 size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.destructive} />}
          label={t('taskTags.delete')}
          onPress={() => void remove()}
          testID="taskTags.delete"
        />
      ) : null}
    </View>
  )
}

/**
 * A width of 100 / 6 percent puts six colours in a row before they wrap.
 */
const createStyles = (colors: Palette) =>
  ({
    form: { gap: spacing.sm, paddingTop: spacing.lg },
    label: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textTertiary },
    colors: { flexDirection: 'row', flexWrap: 'wrap' },
    color: { width: `${100 / 6}%`, minHeight: 44, alignItems: 'center', justifyContent: 'center' },
    unsupported: { opacity: 0.3 },
    note: { ...textStyles.footnote, color: colors.textSecondary, marginBottom: spacing.sm },
  }) as const
