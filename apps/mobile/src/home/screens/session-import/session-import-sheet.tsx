/*
 * Shows a sheet in which the user ticks conversations found on a computer, starts their import and
 * then follows its items. The state lives in one SessionImport model: the sheet subscribes to its
 * store and hands taps back through toggle and start. Showing the sheet opens the model and loads
 * the groups; hiding it closes the model, which ends the polling but keeps a job that still runs.
 * Once there is a job, its items take the place of the candidates and the footer button goes.
 */
import { useEffect, useState } from 'react'
import { useDeviceConnection, useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { describeRemoteError } from '@/labels/errors/remote-error-copy'
import { useStore } from '@/lib/use-store'
import {
  ContextSheetError,
  ContextSheetFooterButton,
  ContextSheetGroup,
  ContextSheetNote,
} from '@/ui/context-sheet/context-sheet-rows'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { ImportCandidateRow, ImportItemRow } from './import-row'
import { type ImportGroup, SessionImport } from './session-import'

interface SheetProps {
  deviceId: string
  deviceName: string
  visible: boolean
  onClose(): void
  onOpenSession(sessionId: string): void
}

/** Takes over conversations that other agents keep on a computer. */
export function SessionImportSheet({ deviceId, deviceName, visible, onClose, onOpenSession }: SheetProps) {
  const { t, language } = useTranslation()
  const { invoke } = useDeviceLinkOperations()
  const { status } = useDeviceConnection(deviceId)
  // Made once per mount: a sheet that stays mounted keeps the device, the name and the language it
  // began with.
  const [model] = useState(() => new SessionImport(invoke, { deviceId, deviceName }, language))
  const { groups, selected, asksAgain, isBusy, error, job, leftOut } = useStore(model.state)
  // Has to stay above the loading effect, since effects run in this order: open() clears an old
  // error and selection before load() sets its own state. The cleanup also covers an unmount while
  // visible.
  useEffect(() => {
    if (!visible) return
    model.open()
    return () => model.close()
  }, [model, visible])
  // Read anew when the computer is back: without it the first try has failed.
  useEffect(() => {
    // Runs at each change of status except to connecting. Offline, the read may fail and leave an
    // error; the change to online reads again, and that clears it.
    if (visible && status !== 'connecting') void model.load()
  }, [model, visible, status])
  const open = (sessionId: string) => {
    onClose()
    onOpenSession(sessionId)
  }
  const text = (key: string, values?: Record<string, unknown>) => t(`devices.sessionImport.${key}`, values)
  const count = selected.size
  // With 60 chosen the button first reads 'start'; that press only sets asksAgain, the label turns
  // to 'confirmLarge', and the second press sends the request.
  const label = count === 0 ? text('title') : text(asksAgain ? 'confirmLarge' : 'start', { count })
  return (
    <CompanionSheet
      visible={visible}
      title={text('title')}
      onClose={onClose}
      initialSnap="full"
      footer={
        job ? undefined : (
          <ContextSheetFooterButton
            label={label}
            busy={isBusy && groups !== null}
            disabled={count === 0 || status !== 'online'}
            onPress={() => void model.start()}
            testID="sessionImport.start"
          />
        )
      }
      testID="sessionImport"
    >
      <ContextSheetNote text={text('about', { name: deviceName })} />
      {error ? <ContextSheetError text={describeRemoteError(error) ?? error} /> : null}
      {job ? (
        <ContextSheetGroup footer={leftOut > 0 ? text('leftOut', { count: leftOut }) : undefined}>
          {job.items.map((item) => (
            <ImportItemRow key={item.key} item={item} onOpen={open} />
          ))}
        </ContextSheetGroup>
      ) : (
        groups?.map((group) => (
          <ContextSheetGroup key={group.key} label={groupLabel(group, text)}>
            {group.entries.map((entry) => (
              <ImportCandidateRow
                key={entry.key}
                entry={entry}
                selected={selected.has(entry.key)}
                disabled={isBusy}
                onToggle={() => model.toggle(entry.key)}
              />
            ))}
          </ContextSheetGroup>
        ))
      )}
      {!job && groups?.length === 0 ? <ContextSheetNote text={text('empty')} /> : null}
      {groups === null && !error ? <ContextSheetNote text={t('devices.resources.loading')} /> : null}
    </CompanionSheet>
  )
}

function groupLabel({ key, entries }: ImportGroup, text: (key: string, values?: Record<string, unknown>) => string) {
  // A group carries no name of its own, so its first entry lends one; readGroup lets no group
  // without entries through.
  const name = key === 'dialogue' ? text('dialogue') : entries[0]?.groupName
  // One entry whose folder is missing marks the whole group.
  const isMissing = entries.some(({ missingDir }) => missingDir)
  // The filter drops an empty name and the false of a folder that is there, so no separator is
  // left dangling.
  return [name, text('groupTasks', { count: entries.length }), isMissing && text('folderMissing')]
    .filter(Boolean)
    .join(' · ')
}
