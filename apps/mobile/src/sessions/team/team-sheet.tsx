import { useNavigation, useRouter } from 'expo-router'
import { useRef, useState } from 'react'
import type { BrumeTeamWorker } from 'tamber-shared/team/team'
import { brumeWorkerDisplayName } from 'tamber-shared/team/worker-names'
import { useDeviceConnection, useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { draftModelMemoryFor } from '@/models/choices/draft-model-memory'
import { ModelPickerSheet } from '@/models/picker-sheet/model-picker-sheet'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetError, ContextSheetFooterButton } from '@/ui/context-sheet/context-sheet-rows'
import { showConfirm } from '@/ui/sheets/confirm'
import { buildRecentWorkspaceOptions } from '../new-session/runtime/recent-workspaces'
import { FolderSheet } from '../new-session/screen/folder-sheet'
import { useSessionScreen } from '../session-screen/session-screen-context'
import { useRemoteSessions } from '../store/use-session-store'
import { createBrumeWorker, enableBrumeTeam } from './actions/team-actions'
import { describeBrumeError } from './actions/team-errors'
import { createTeamHost } from './actions/team-host'
import { buildBrumeEnableOptions, canSubmitBrumeWorkerForm } from './actions/worker-fields'
import { sendWorkerHome } from './archive-worker'
import { useBrumeWorkerForm } from './form/use-worker-form'
import { BrumeWorkerFormView } from './form/worker-form-view'
import { BrumeTeamPanelView } from './panel/team-panel'
import { navigateToCollabSession } from './team-navigation'
import { useBrumeTeam } from './use-team'

type Page = 'team' | 'worker' | 'model' | 'folder'

/** The team that this task leads, and the way to another worker. */
export function TeamSheet({ visible, onClose }: { visible: boolean; onClose: () => void }) {
  const { t } = useTranslation()
  const { place, session, transport: tamber } = useSessionScreen()
  const { deviceId, deviceName, sessionId } = place
  const { invoke } = useDeviceLinkOperations()
  const { connectionEpoch } = useDeviceConnection(deviceId)
  const team = useBrumeTeam({ tamber, deviceId, leadSessionId: visible ? sessionId : null, connectionEpoch })
  const [page, setPage] = useState<Page>('team')
  const workerForm = useBrumeWorkerForm(tamber, visible && page !== 'team')
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const openSession = useOpenCollabSession(sessionId)
  const host = createTeamHost(deviceId, tamber, invoke)
  const shown = useRef(page)
  if (page === 'team' || page === 'worker') shown.current = page

  /** One change of the team at a time; a failure stays in words. */
  const run = async (change: () => Promise<void>, fallbackKey: string) => {
    if (busy) return
    setBusy(true)
    setError(null)
    try {
      await change()
    } catch (failure) {
      setError(describeBrumeError(failure, fallbackKey))
    } finally {
      setBusy(false)
      void team.refresh()
    }
  }
  const archive = async (workers: readonly BrumeTeamWorker[]) => {
    // Whoever the computer keeps stays listed, with the reason.
    let failure: unknown = null
    for (const worker of workers) {
      const putBack = team.dropWorker(worker)
      await sendWorkerHome({ host, leadSessionId: sessionId, leadDeviceId: deviceId, worker }).catch((reason) => {
        putBack()
        failure = reason
      })
    }
    if (failure) throw failure
  }
  const ask = (title: string, message: string, confirmLabel: string) =>
    showConfirm({
      ...{ title, message, confirmLabel, cancelLabel: t('session.common.cancel') },
      ...{ destructive: true, cancelable: true },
    })
  const endTeam = async () => {
    const agreed = await ask(t('session.collab.stopTitle'), t('session.collab.stopBody'), t('session.collab.stop'))
    if (agreed) await run(() => archive(team.workers), 'session.collab.errors.archiveFailed')
  }
  const archiveOne = async (worker: BrumeTeamWorker) => {
    const title = t('session.collab.archiveTitle', { name: brumeWorkerDisplayName(worker) })
    if (await ask(title, t('session.collab.archiveBody'), t('session.collab.archive')))
      await run(() => archive([worker]), 'session.collab.errors.archiveFailed')
  }
  const create = () =>
    run(async () => {
      const { form } = workerForm
      const isFirst = team.workers.length === 0 && session?.brumeRole !== 'lead'
      if (isFirst) await enableBrumeTeam(host, sessionId, buildBrumeEnableOptions(form, form.initialTask))
      else await createBrumeWorker(host, sessionId, form, team.workers)
      workerForm.remember(form)
      workerForm.reset()
      setPage('team')
    }, 'session.collab.errors.createFailed')

  const isForm = shown.current === 'worker'
  return (
    <>
      <ContextSheet
        visible={visible && (page === 'team' || page === 'worker')}
        title={t(isForm ? 'session.collab.createWorkerTitle' : 'session.collab.title')}
        onClose={onClose}
        onBack={isForm && !busy ? () => setPage('team') : undefined}
        footer={
          isForm ? (
            <ContextSheetFooterButton
              label={t(busy ? 'session.collab.form.creating' : 'session.collab.form.create')}
              busy={busy}
              disabled={!canSubmitBrumeWorkerForm(workerForm.form)}
              onPress={() => void create()}
              testID="collab.form.create"
            />
          ) : undefined
        }
        testID="collab.sheet"
      >
        {isForm ? (
          <>
            <BrumeWorkerFormView
              state={workerForm}
              disabled={busy}
              onOpenModels={() => setPage('model')}
              onOpenFolders={() => setPage('folder')}
            />
            {error ? <ContextSheetError text={error} testID="collab.form.error" /> : null}
          </>
        ) : (
          <BrumeTeamPanelView
            {...team}
            error={error ?? team.error}
            busy={busy}
            onWorkerPress={({ sessionId: workerId, executionDevice: there }) => {
              onClose()
              openSession({
                sessionId: there?.remoteSessionId ?? workerId,
                deviceId: there?.deviceId ?? deviceId,
                deviceName: there?.deviceName ?? deviceName,
              })
            }}
            onWorkerLongPress={(worker) => void archiveOne(worker)}
            onCreateWorker={() => {
              setError(null)
              setPage('worker')
            }}
            onEndTeam={() => void endTeam()}
          />
        )}
      </ContextSheet>
      <WorkerModelSheet visible={visible && page === 'model'} state={workerForm} onClose={() => setPage('worker')} />
      <WorkerFolderSheet visible={visible && page === 'folder'} state={workerForm} onClose={() => setPage('worker')} />
    </>
  )
}

interface ChoiceProps {
  visible: boolean
  state: ReturnType<typeof useBrumeWorkerForm>
  onClose: () => void
}

function WorkerModelSheet({ visible, state, onClose }: ChoiceProps) {
  const { deviceId } = useSessionScreen().place
  const { form, agents, change } = state
  const where = form.executionDeviceId ?? deviceId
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
        change({
          ...{ agent, model: { id, providerId, effort: effort ?? null, fast }, modelSelectionExplicit: true },
          ...(target && { agentDeviceId: target.deviceId }),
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
  const sessions = useRemoteSessions()
  if (!executionDeviceId) return null
  const there = sessions.filter((session) => session.deviceLinkDeviceId === executionDeviceId)
  return (
    <FolderSheet
      visible={visible}
      deviceId={executionDeviceId}
      recent={buildRecentWorkspaceOptions(there, executionDeviceId)}
      chosen={remoteDirMode === 'path' ? (remoteDir ?? null) : null}
      onClose={onClose}
      onChoose={(folder) => {
        state.change(folder ? { remoteDirMode: 'path', remoteDir: folder } : { remoteDirMode: 'none', remoteDir: '' })
        onClose()
      }}
    />
  )
}

/** Back to a screen of this session that stands in the stack already, or on to a new one. */
export function useOpenCollabSession(shownSessionId: string) {
  const router = useRouter()
  const navigation = useNavigation()
  return (params: { sessionId: string; deviceId: string; deviceName: string }) => {
    const route = { pathname: '/sessions/[sessionId]', params } as const
    navigateToCollabSession(
      {
        getState: () => navigation.getState(),
        dismissTo: () => router.dismissTo(route),
        push: () => router.push(route),
      },
      params,
      shownSessionId,
    )
  }
}
