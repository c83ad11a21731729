/*
 * Shows the making of a new worker as one of three sheets: the form, the model picker or the
 * folder picker. A local page decides which is visible, and the pickers write their choice into
 * the shared form state before they lead back to the form. As the fields live in the `state` prop,
 * changing sheets loses nothing. Sending is left to the parent's onSubmit, and the parent also
 * says when it is busy and what went wrong.
 */
import { useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { draftModelMemoryFor } from '@/models/choices/draft-model-memory'
import { ModelPickerSheet } from '@/models/picker-sheet/model-picker-sheet'
import { spacing } from '@/theme/tokens'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetError, ContextSheetFooterButton, ContextSheetNote } from '@/ui/context-sheet/context-sheet-rows'
import { buildRecentWorkspaceOptions } from '../../new-session/runtime/recent-workspaces'
import { FolderSheet } from '../../new-session/screen/folder-sheet'
import { useRemoteSessions } from '../../store/use-session-store'
import { canSubmitBrumeWorkerForm } from '../actions/worker-fields'
import type { BrumeWorkerFormState } from './use-worker-form'
import { BrumeWorkerFormView } from './worker-form-view'

interface WorkerFormSheetProps {
  visible: boolean
  state: BrumeWorkerFormState
  submitLabel: string
  /**
   * While true, the fields are disabled, a note is shown and the way back is withdrawn; onClose
   * stays available.
   */
  busy?: boolean
  error?: string | null
  /**
   * Its button is disabled until canSubmitBrumeWorkerForm agrees: the role is filled in and not
   * too long, and a folder on another computer, if one is wanted, is an absolute path.
   */
  onSubmit: () => void
  onBack?: () => void
  onClose: () => void
}

/** Who is to join the team. Its model and its folder are chosen in the sheets that other tasks have for them. */
export function WorkerFormSheet(props: WorkerFormSheetProps) {
  const { visible, state, submitLabel, busy = false, error, onSubmit, onBack, onClose } = props
  const { t } = useTranslation()
  // Each sheet compares its own name with this as well as obeying `visible`, so no two are open
  // together.
  const [page, setPage] = useState<'form' | 'model' | 'folder'>('form')
  const back = () => setPage('form')
  return (
    <>
      <ContextSheet
        visible={visible && page === 'form'}
        title={t('session.collab.createWorkerTitle')}
        onClose={onClose}
        onBack={busy ? undefined : onBack}
        footer={
          <View style={{ gap: spacing.md }}>
            {error ? <ContextSheetError text={error} testID="collab.form.error" /> : null}
            {busy ? <ContextSheetNote text={t('session.collab.form.goOn')} testID="collab.form.busy" /> : null}
            <ContextSheetFooterButton
              label={submitLabel}
              busy={busy}
              disabled={!canSubmitBrumeWorkerForm(state.form)}
              onPress={onSubmit}
              testID="collab.form.create"
            />
          </View>
        }
        testID="collab.form"
      >
        <BrumeWorkerFormView
          state={state}
          disabled={busy}
          onOpenModels={() => setPage('model')}
          onOpenFolders={() => setPage('folder')}
        />
      </ContextSheet>
      <WorkerModelSheet visible={visible && page === 'model'} state={state} onClose={back} />
      <WorkerFolderSheet visible={visible && page === 'folder'} state={state} onClose={back} />
    </>
  )
}

interface ChoiceProps {
  visible: boolean
  state: BrumeWorkerFormState
  /**
   * Leads back to the form here, not out of the whole sheet.
   */
  onClose: () => void
}

function WorkerModelSheet({ visible, state, onClose }: ChoiceProps) {
  const { form, agents, change } = state
  // The models to choose from are those of the computer that will run the worker, which is the
  // lead's unless another was picked.
  const where = form.executionDeviceId ?? state.deviceId
  const { agent: agentKind, model, agentDeviceId = null } = form
  return (
    <ModelPickerSheet
      {...{ visible, onClose, agents }}
      deviceId={where}
      selection={
        model
          ? {
              ...{ agentKind, modelId: model.id, providerId: model.providerId, agentDeviceId },
              ...{ effort: model.effort ?? '', fastMode: model.fast },
            }
          : null
      }
      modelMemory={draftModelMemoryFor(where)}
      otherComputers={!form.executionDeviceId}
      onSelect={async ({ agent, modelId: id, providerId, effort, fast }, target) => {
        // Goes in as one change, so agent and model never disagree in between. A touched model
        // makes makeWorkerForm skip the remembered route and the narrowing of providers. Without a
        // target, agentDeviceId becomes undefined, which clears a computer chosen earlier.
        change({
          ...{ agent, model: { id, providerId, effort: effort ?? null, fast }, modelSelectionExplicit: true },
          agentDeviceId: target?.deviceId,
        })
        onClose()
        return true
      }}
      testID="collab.form.modelSheet"
    />
  )
}

function WorkerFolderSheet({ visible, state, onClose }: ChoiceProps) {
  const { executionDeviceId, remoteDir, remoteDirMode } = state.form
  // Called before the early return, because React needs the same hooks in every render.
  const sessions = useRemoteSessions()
  // On the lead's own computer no folder is chosen: formWireFields sends a workingDir only along
  // with an executionDeviceId.
  if (!executionDeviceId) return null
  // Paths from other computers would mean nothing there, so only sessions of the chosen one supply
  // recent folders.
  const there = sessions.filter((session) => session.deviceLinkDeviceId === executionDeviceId)
  return (
    <FolderSheet
      visible={visible}
      deviceId={executionDeviceId}
      recent={buildRecentWorkspaceOptions(there, executionDeviceId)}
      chosen={remoteDirMode === 'path' ? (remoteDir ?? null) : null}
      onClose={onClose}
      onChoose={(folder) => {
        // Mode and path change together, since the mode decides: only with 'path' does the form
        // require an absolute folder and send it.
        state.change(folder ? { remoteDirMode: 'path', remoteDir: folder } : { remoteDirMode: 'none', remoteDir: '' })
        onClose()
      }}
    />
  )
}
