/*
 * Lets the user adjust an import before it starts: name, picture, categories and takeover. The
 * values live in the model's store and not in this component; each control writes back through
 * `model.change` or `model.toggle`, and the store then renders it anew. The entries of the preview
 * are grouped by category once, and the rows with their counts are derived from those groups and
 * the current selection.
 */
import { useMemo } from 'react'
import {
  type CompanionImportCategory,
  type CompanionImportPreview,
  companionImportCategories,
} from 'tamber-shared/companion-import'
import { useTranslation } from '@/i18n/use-translation'
import { groupBy } from '@/lib/group-by'
import { useStore } from '@/lib/use-store'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { ContextSheetTextField } from '@/ui/context-sheet/context-sheet-text-field'
import { CompanionPortraitPicker } from '../form/companion-portrait-picker'
import type { CompanionImport } from './companion-import'
import { ImportCategoryRow } from './import-rows'
import { areCompanionImportEntriesSelected } from './import-selection'
import { IMPORT_SOURCE_NAMES } from './import-texts'

/**
 * Limits what can be typed into the name field; nothing here shortens a name that is already in
 * the store.
 */
const MAX_NAME = 200

interface PreviewProps {
  model: CompanionImport
  preview: CompanionImportPreview
  disabled: boolean
  onOpen(category: CompanionImportCategory): void
}

/** The companion as it would move in: its name, its picture, and what comes along. */
export function ImportPreview({ model, preview, disabled, onOpen }: PreviewProps) {
  const { t } = useTranslation()
  // Editing the name also clears `failure`, while the other controls leave it as it is.
  const { name, avatar, selected, takeover } = useStore(model.state)
  const { source, entries } = preview
  const text = (key: string, values?: object) => t(`devices.companionImport.${key}`, { ...values })
  // Fills the note on bots and the label of the takeover switch.
  const product = IMPORT_SOURCE_NAMES[source.kind]
  // Depends on the entries alone, so ticking something does not group them again.
  const groups = useMemo(() => groupBy(entries, ({ category }) => category), [entries])
  const rows = useMemo(() => {
    // A set, because every entry of every group is looked up in it on each change of the
    // selection.
    const chosen = new Set(selected)
    // Rows follow the fixed order of the shared category list, not the order in which entries
    // arrive.
    return companionImportCategories.flatMap((category) => {
      const group = groups.get(category)
      // A category without entries gets no row at all.
      if (!group) return []
      const count = group.filter(({ id }) => chosen.has(id)).length
      // The switch is not the same as a full count. If two entries exclude each other and one is
      // chosen, the row reads 1 / 2 and the switch is on, since no more can be chosen.
      return { category, group, chosen: count, isOn: areCompanionImportEntriesSelected(group, chosen) }
    })
  }, [groups, selected])
  return (
    <>
      <ContextSheetGroup label={text('name')}>
        <ContextSheetTextField
          accessibilityLabel={text('name')}
          disabled={disabled}
          maxLength={MAX_NAME}
          value={name}
          onChange={(next) => model.change({ name: next, failure: null })}
          testID="companion.import.name"
        />
      </ContextSheetGroup>
      <ContextSheetGroup label={text('picture')}>
        <CompanionPortraitPicker
          value={avatar}
          onChange={(next) => model.change({ avatar: next })}
          disabled={disabled}
        />
      </ContextSheetGroup>
      <ContextSheetGroup label={text('whatComes')}>
        {rows.map(({ category, group, chosen, isOn }) => (
          <ImportCategoryRow
            key={category}
            {...{ chosen, isOn, disabled }}
            label={text(category)}
            note={category === 'bots' ? text('botsNote', { source: product }) : undefined}
            count={group.length}
            onOpen={() => onOpen(category)}
            onToggle={(next) => {
              // The whole category is handed over, not just what would change: with 3 of 10
              // chosen, switching either way passes all 10 ids. Entries that exclude one another
              // are therefore passed together.
              const ids = group.map(({ id }) => id)
              model.toggle(ids, next)
            }}
            testID={`companion.import.category.${category}`}
          />
        ))}
      </ContextSheetGroup>
      <ContextSheetGroup footer={text('takeoverHint')}>
        <ContextSheetRow
          label={text('takeover', { source: product })}
          trailing={
            <NativeSwitch
              accessibilityLabel={text('takeover', { source: product })}
              disabled={disabled}
              value={takeover}
              onValueChange={(next) => model.change({ takeover: next })}
              testID="companion.import.takeover"
            />
          }
        />
      </ContextSheetGroup>
    </>
  )
}
