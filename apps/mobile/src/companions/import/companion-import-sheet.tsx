/*
 * Shows one of four views of an import, chosen by what the model holds: a job that has gone out,
 * one category of the preview, the whole preview, or the list of sources. The checks run in that
 * order, so a job hides a preview that is still there. Choosing a source brings the preview, and
 * starting from it brings the job. The open category is the sheet's own state; the rest comes from
 * the model.
 */
import { useState } from 'react'
import type { CompanionImportCategory, CompanionImportEntry } from 'tamber-shared/companion-import'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import {
  ContextSheetFooterButton,
  ContextSheetGroup,
  ContextSheetNote,
  ContextSheetRow,
} from '@/ui/context-sheet/context-sheet-rows'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { FooterWithFailure } from '../footer-with-failure'
import { ImportJob, importStateOf } from './import-job'
import { ImportJobActions } from './import-job-actions'
import { ImportPreview } from './import-preview'
import { IMPORT_SOURCE_NAMES, importFailureText } from './import-texts'
import { useCompanionImport } from './use-companion-import'
import { useImportEntries } from './use-import-entries'

const NO_ENTRIES: readonly CompanionImportEntry[] = []

interface SheetProps {
  host: RemoteResourceTarget
  visible: boolean
  onClose(): void
  onClosed?(): void
}

/** Brings along a companion that lives in another product on a computer. */
export function CompanionImportSheet(props: SheetProps) {
  // Part of the key, so another account or another computer mounts a new sheet, and no category or
  // other local state is carried over.
  const { accountGeneration } = useAuth()
  return <Sheet key={`${accountGeneration}:${props.host.deviceId}`} {...props} />
}

function Sheet({ host, visible, onClose, onClosed }: SheetProps) {
  const { t } = useTranslation()
  const { model, isOnline, ...shown } = useCompanionImport(host.deviceId, visible)
  const { sources, preview, selected, job, isBusy } = shown
  const [category, setCategory] = useState<CompanionImportCategory | null>(null)
  const text = (key: string, values?: object) => t(`devices.companionImport.${key}`, { ...values })
  const disabled = isBusy || !isOnline
  // Being offline comes before a failure of the model, whose text returns once the computer is
  // online if it has not been cleared.
  const failure = !isOnline
    ? t('devices.resources.hostOffline')
    : shown.failure
      ? importFailureText(shown.failure, host.deviceName, t)
      : undefined
  // Called before the first return, since hooks must run in the same order on each render. That is
  // why it also has to take a null category and no entries.
  const entries = useImportEntries({
    ...{ category, selected, disabled, entries: preview?.entries ?? NO_ENTRIES },
    onToggle: (id, isOn) => model.toggle([id], isOn),
  })
  const frame = { visible, onClose, onClosed, title: text('title'), error: failure, testID: 'companion.import' }
  if (job) {
    const state = importStateOf(job)
    // The state alone is not enough: when asking the computer fails, the job may still say
    // "running" while nobody polls. Then isBusy is false and the actions come back.
    const isMoving = isBusy && (state === 'asking' || state === 'running')
    return (
      <ContextSheet
        {...frame}
        footer={isMoving ? undefined : <ImportJobActions {...{ model, state, isBusy, isOnline }} onDone={onClose} />}
      >
        <ImportJob {...{ job, isMoving }} />
      </ContextSheet>
    )
  }
  // The title stands after the two spreads so that the category replaces the general one. Going
  // back clears the category and leaves the preview and its selection alone.
  if (preview && category)
    return (
      <ContextSheet
        {...frame}
        {...entries}
        title={text(category)}
        initialSnap="full"
        onBack={() => setCategory(null)}
      />
    )
  // The footer tells the failure here, so the error from `frame` is taken out or it would be
  // passed on twice.
  if (preview)
    return (
      <ContextSheet
        {...frame}
        error={undefined}
        initialSnap="full"
        onBack={() => model.leavePreview()}
        footer={
          <FooterWithFailure failure={failure}>
            <ContextSheetFooterButton
              label={text('start')}
              busy={isBusy}
              disabled={!isOnline || !shown.name.trim()}
              onPress={() => void model.start()}
              testID="companion.import.start"
            />
          </FooterWithFailure>
        }
      >
        <ImportPreview {...{ model, preview, disabled }} onOpen={setCategory} />
      </ContextSheet>
    )
  // Null sources mean that nothing has been read yet; the note about none waits for an empty list.
  return (
    <ContextSheet {...frame}>
      <ContextSheetNote text={text('about', { name: host.deviceName })} />
      <ContextSheetGroup>
        {sources?.map(({ id, name, kind }) => (
          <ContextSheetRow
            key={id}
            label={name}
            detail={IMPORT_SOURCE_NAMES[kind]}
            trailing="chevron"
            disabled={disabled}
            onPress={() => void model.choose(id)}
            testID={`companion.import.source.${id}`}
          />
        ))}
      </ContextSheetGroup>
      {sources?.length === 0 ? <ContextSheetNote text={text('empty')} /> : null}
      {isBusy ? <RemoteListSyncingPlaceholder /> : null}
    </ContextSheet>
  )
}
