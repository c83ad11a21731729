/*
 * Shows the settings group for local logs: a switch for recording, and rows to upload, export and
 * clear what was recorded. Switching and the three actions go through one runner, which lets a
 * single action run, disables the rows meanwhile and shows one alert for whatever fails. The
 * result of an upload is not an alert but a status text under the group. The recording state
 * itself lives in the recorder's store, not here.
 */
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { showAlert } from '@/platform/device/alerts'
import { clipboard } from '@/platform/device/clipboard'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow, SettingsSwitchRow } from '@/ui/settings-rows/settings-rows'
import { showConfirm } from '@/ui/sheets/confirm'
import { clearDiagnostics, exportDiagnostics, recording, setDiagnosticsEnabled } from './local-diagnostics'
import { startLocalDiagnostics } from './start-diagnostics'
import { diagnosticUploadConfigured, uploadMobileDiagnostics } from './upload/upload-diagnostics'

/** Records what the app does while a fault is repeated, and hands it to whoever can mend it. */
export function LocalLogsGroup() {
  const { t } = useTranslation()
  // Read from the store and not from the tap, so the switch shows what was really taken: if the
  // choice could not be stored, it stays or goes back.
  const isRecording = useStore(recording)
  const { busy, run } = useOneLogAction()
  const [status, setStatus] = useState('')
  // Opening the group starts the recorder if nothing has yet; it ignores repeated calls, so
  // mounting again does no harm.
  useEffect(() => void startLocalDiagnostics(), [])

  const upload = async () => setStatus(await uploadLocalLogs(t))
  const clear = async () => {
    const isConfirmed = await showConfirm({
      title: t('settings.localLogs.clear'),
      message: t('settings.localLogs.clearHint'),
      cancelLabel: t('settings.localLogs.cancel'),
      confirmLabel: t('settings.localLogs.clear'),
      destructive: true,
      cancelable: true,
    })
    // The question is asked outside the runner, so the rows stay usable while it is open. Only the
    // clearing itself counts as the running action.
    if (isConfirmed) run(clearDiagnostics)
  }
  return (
    <SettingsGroup
      title={t('settings.localLogs.title')}
      footer={t('settings.localLogs.hint')}
      messages={[status !== '' && { text: status, testID: 'settings.localLogs.status' }]}
    >
      <SettingsSwitchRow
        label={t('settings.localLogs.record')}
        value={isRecording}
        disabled={busy}
        onValueChange={(enabled) => run(() => setDiagnosticsEnabled(enabled))}
        switchTestID="settings.localLogs.record"
      />
      {diagnosticUploadConfigured() ? (
        <ActionInfoRow
          chevron={false}
          disabled={busy}
          label={t('settings.localLogs.upload')}
          onPress={() => run(upload)}
          testID="settings.localLogs.upload"
        />
      ) : null}
      <ActionInfoRow
        chevron={false}
        disabled={busy}
        label={t('settings.localLogs.export')}
        onPress={() => run(exportDiagnostics)}
        testID="settings.localLogs.export"
      />
      <ActionInfoRow
        destructive
        chevron={false}
        disabled={busy}
        label={t('settings.localLogs.clear')}
        onPress={() => void clear()}
        testID="settings.localLogs.clear"
      />
    </SettingsGroup>
  )
}

/** One action at a time; another tap meanwhile is not kept for later. */
function useOneLogAction() {
  const { t } = useTranslation()
  const [busy, setBusy] = useState(false)
  // The state changes with the next render only, so two quick taps could both find it false. The
  // ref changes at once and is what really keeps the second out; the state is for the look of the
  // rows.
  const isRunning = useRef(false)
  const start = async (action: () => Promise<unknown>) => {
    if (isRunning.current) return
    isRunning.current = true
    setBusy(true)
    try {
      await action()
    } catch {
      showAlert({ title: t('settings.localLogs.title'), message: t('settings.localLogs.failed') })
    } finally {
      // Released after a failure too, or the group would stay locked until it is mounted again.
      isRunning.current = false
      setBusy(false)
    }
  }
  return { busy, run: (action: () => Promise<unknown>) => void start(action) }
}

async function uploadLocalLogs(t: ReturnType<typeof useTranslation>['t']): Promise<string> {
  const result = await uploadMobileDiagnostics()
  // Each kind of result other than 'uploaded' needs a text of its own under this key.
  if (result.kind !== 'uploaded') return t(`settings.localLogs.uploadResult.${result.kind}`)
  const { uploadCode: code } = result
  // A clipboard that fails does not make the upload fail: the code is shown either way, and only
  // the sentence around it differs.
  const isCopied = await clipboard.setText(code).then(
    () => true,
    () => false,
  )
  return t(`settings.localLogs.${isCopied ? 'uploadCopied' : 'uploadSucceeded'}`, { code })
}
