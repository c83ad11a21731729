/*
 * Turns the panels of a page into grouped rows. The panels are first split into sections; a panel
 * then gives one row per entry, or else a single button or note. The rows hold no state: a press
 * goes back to the caller, which opens an entry, opens a form or runs an action.
 */
import { useTranslation } from '@/i18n/use-translation'
import { withKeys } from '@/lib/with-keys'
import { resolveRemoteText } from '@/resources/remote-text'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { RowBoundary } from '@/ui/notices/row-boundary'
import { type CompanionProfileEntry, type CompanionProfilePanel, companionEditorSections } from './profile-data'
import { isDestructive } from './profile-draft'

interface ListProps {
  panels: readonly CompanionProfilePanel[]
  disabled: boolean
  onOpenEntry(entry: CompanionProfileEntry): void
  onOpenPanel(panel: CompanionProfilePanel): void
  /** For what has nothing to fill in. */
  onRun(panel: CompanionProfilePanel): void
}

/** A page without a form of its own: what can be opened or done from there. */
export function PanelList({ panels, ...list }: ListProps) {
  const { language } = useTranslation()
  // A heading that resolves to nothing is passed as undefined, so that the group gets no label.
  return withKeys(companionEditorSections(panels), ({ key }) => key).map(({ key, item: { title, panels: own } }) => (
    <ContextSheetGroup key={key} label={resolveRemoteText(title, language) || undefined}>
      {withKeys(own, ({ id }) => id).flatMap((panel) => panelRows(panel.key, panel.item, list))}
    </ContextSheetGroup>
  ))
}

/**
 * Entry keys start with the panel's key, because the rows of several panels end up side by side in
 * one group: resource x under panels a and b gives a:x and b:x.
 */
function panelRows(panelKey: string, panel: CompanionProfilePanel, list: Omit<ListProps, 'panels'>) {
  const { entries, action } = panel
  // Entries win over an action, so a panel with both shows its entries alone. An empty list falls
  // through to the button or the text.
  if (entries?.length)
    return withKeys(entries, ({ resourceId }) => `${panelKey}:${resourceId}`).map(({ key, item: entry }) => (
      <RowBoundary key={key} of={entry}>
        <EntryRow entry={entry} disabled={list.disabled} onPress={() => list.onOpenEntry(entry)} />
      </RowBoundary>
    ))
  return [
    <RowBoundary key={panelKey} of={panel}>
      {action ? <ActionRow panel={panel} {...list} /> : <PanelText text={panel.text} />}
    </RowBoundary>,
  ]
}

function EntryRow(props: { entry: CompanionProfileEntry; disabled: boolean; onPress(): void }) {
  const { language } = useTranslation()
  const { title, subtitle, resourceId } = props.entry
  return (
    <ContextSheetRow
      label={resolveRemoteText(title, language)}
      detail={resolveRemoteText(subtitle, language) || undefined}
      detailLines={2}
      trailing="chevron"
      disabled={props.disabled}
      onPress={props.onPress}
      testID={`companion.profile.entry.${resourceId}`}
    />
  )
}

function ActionRow({ panel, ...list }: Omit<ListProps, 'panels'> & { panel: CompanionProfilePanel }) {
  const { language } = useTranslation()
  const { id, title, action } = panel
  // Without fields a press runs the action at once, so a disabled action blocks the row. A
  // disabled form can still be opened, and PanelForm then disables what is in it. The row itself
  // goes dead in both cases when the whole list is disabled.
  const isForm = (action?.fields.length ?? 0) > 0
  return (
    <ContextSheetRow
      label={resolveRemoteText(title, language) || resolveRemoteText(action?.label, language)}
      trailing={isForm ? 'chevron' : undefined}
      destructive={isDestructive(panel)}
      disabled={list.disabled || (!isForm && action?.disabled)}
      onPress={() => (isForm ? list.onOpenPanel(panel) : list.onRun(panel))}
      testID={`companion.profile.panel.${id}`}
    />
  )
}

function PanelText({ text }: { text: string }) {
  const { t } = useTranslation()
  return <ContextSheetNote text={text || t('devices.companionProfile.emptyEditor')} />
}
