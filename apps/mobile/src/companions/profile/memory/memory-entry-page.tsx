/*
 * Shows one memory entry as two editable fields with buttons to save and delete. It keeps no text
 * of its own: keystrokes go to the entry, whose store then renders the page again. Until a detail
 * has been read it shows an error, a placeholder or an offline note instead of the fields. When
 * the computer holds a different text, both versions appear above the fields until one is chosen.
 * Results of saving and deleting come back through the store, not through the promises started
 * here.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { resolveRemoteText } from '@/resources/remote-text'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { ContextSheetError, ContextSheetGroup, ContextSheetNote } from '@/ui/context-sheet/context-sheet-rows'
import { ContextSheetTextField } from '@/ui/context-sheet/context-sheet-text-field'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { ErrorNotice, ErrorNoticeAction } from '@/ui/notices/error-notice'
import { showConfirm } from '@/ui/sheets/confirm'
import { BothTexts } from '../both-texts'
import { companionMemoryDate, isSameMemory } from './memory-entries'
import type { MemoryEntry, MemoryEntryState } from './memory-entry'

/** One thing that a companion remembers, as text that can be corrected. */
export function MemoryEntryPage({ entry, online }: { entry: MemoryEntry; online: boolean }) {
  const { t, language } = useTranslation()
  const state = useStore(entry.state)
  const { detail, draft, theirs, isBusy, saveState } = state
  const text = (key: string) => t(`devices.companionProfile.${key}`)
  // What was written about it can still be copied.
  if (state.isMissing && !(detail && draft))
    return <ContextSheetNote text={text('memoryMissing')} testID="companionMemory.missing" />
  // A failed read comes before the offline note, so loading can be retried even then. Once a
  // detail is there, a later failed read no longer replaces the page, and the text stays in view.
  if (!detail)
    return state.hasDetailFailed ? (
      <ErrorNotice
        message={text('readFailed')}
        actions={<ErrorNoticeAction label={t('devices.resources.retry')} onPress={() => void entry.load()} />}
      />
    ) : online ? (
      <RemoteListSyncingPlaceholder />
    ) : (
      <ContextSheetNote text={t('devices.resources.hostOffline')} />
    )

  // The draft holds title and body together, so it replaces the detail as a whole; before the
  // first edit the fields show the detail itself.
  const { title, body } = draft ?? detail
  const when = companionMemoryDate(detail.timestamp, language, text('memoryToday'), true)
  // An entry without a form can be read but not corrected. Being offline doesn't lock the fields:
  // writing may go on, and only saving and deleting wait for the connection.
  const isLocked = isBusy || !detail.form
  // The question names the title from the detail, not one that is still being typed, because the
  // stored entry is what goes. The computer's own wording is used for the heading unless it
  // resolves to an empty text.
  const remove = async () => {
    const isSure = await showConfirm({
      title: resolveRemoteText(detail.remove?.action?.confirmation?.title, language) || text('memoryDeleteTitle'),
      message: detail.title,
      cancelLabel: t('devices.common.cancel'),
      confirmLabel: t('devices.common.delete'),
      destructive: true,
      cancelable: true,
    })
    // The entry reads itself again before deleting. If its revision has moved since this page
    // showed it, it stays and the page reports the change, so a second confirmation is needed.
    if (isSure) await entry.remove()
  }
  // At most one problem is shown, though several flags may be set at once.
  const problem = problemOf(state)
  return (
    <View testID="companionMemory.entry">
      {online ? null : <ContextSheetNote text={t('devices.resources.hostOffline')} />}
      {theirs ? (
        <BothTexts
          theirs={[
            ...(theirs.title === detail.title ? [] : [{ label: text('memoryTitle'), text: theirs.title }]),
            { label: text('memoryBody'), text: theirs.body },
          ]}
          onKeepMine={() => void entry.keepMine()}
          onTakeTheirs={entry.takeTheirs}
          disabled={isBusy || !online}
        />
      ) : null}
      {problem ? <ContextSheetError text={text(problem)} testID="companionMemory.problem" /> : null}
      <ContextSheetGroup label={text('memoryTitle')}>
        <ContextSheetTextField
          accessibilityLabel={text('memoryTitle')}
          value={title}
          onChange={(next) => entry.edit({ title: next })}
          maxLength={200}
          disabled={isLocked}
          testID="companionMemory.title"
        />
      </ContextSheetGroup>
      <ContextSheetGroup label={text('memoryBody')} footer={[detail.kind, when].filter(Boolean).join(' · ')}>
        <ContextSheetTextField
          accessibilityLabel={text('memoryBody')}
          value={body}
          onChange={(next) => entry.edit({ body: next })}
          multiline
          minHeight={180}
          maxLength={55_000}
          disabled={isLocked}
          testID="companionMemory.body"
        />
      </ContextSheetGroup>
      <View style={{ gap: spacing.sm, paddingTop: spacing.xl }}>
        {detail.form ? (
          <MainWindowActionButton
            action={{
              ...{ label: text(saveState === 'saved' && !draft ? 'saved' : 'save'), tone: 'primary' },
              busy: isBusy,
              disabled: !online || !draft || isSameMemory(draft, detail) || !entry.canSave(state),
              // The button takes a press only if the draft differs by more than outer blanks or
              // blank runs in the title. An empty title or an open conflict also blocks it,
              // through canSave. That check gets the rendered state, so the button matches what is
              // on screen, while save checks the current state once more.
              onPress: () => void entry.save(),
              testID: 'companionMemory.save',
            }}
          />
        ) : null}
        {detail.remove ? (
          <MainWindowActionButton
            action={{
              ...{ label: t('devices.common.delete'), tone: 'danger', disabled: isBusy || !online },
              ...{ onPress: () => void remove(), testID: 'companionMemory.delete' },
            }}
          />
        ) : null}
      </View>
      {state.toast ? <ContextSheetNote text={resolveRemoteText(state.toast, language)} /> : null}
    </View>
  )
}

/**
 * The order is the priority: a missing entry makes the other problems pointless, and a change on
 * the computer explains why a deletion stopped. A conflict gives null here because both texts are
 * already on show for it.
 */
function problemOf({ saveState, isMissing, hasDeleteFailed, hasChanged }: MemoryEntryState): string | null {
  if (isMissing) return 'memoryMissing'
  if (hasChanged) return 'memoryChanged'
  if (hasDeleteFailed) return 'deleteFailed'
  return saveState === 'error' ? 'saveFailed' : saveState === 'tooLong' ? 'tooLong' : null
}
