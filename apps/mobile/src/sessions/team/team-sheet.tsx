/*
 * Shows the team of the session on screen in two sheets, the list of workers and the form for a
 * new one; `page` decides which of them may be visible. Creating and archiving both go through
 * `run`, which turns away a second change while one is under way, turns a failure into text and
 * then asks for the list anew. Archiving takes a worker off the list before the request and puts
 * it back if that fails. Questions are asked before `run` starts, so an open question doesn't
 * count as busy.
 */
import { useState } from 'react'
import type { BrumeTeamWorker } from 'tamber-shared/team/team'
import { brumeWorkerDisplayName } from 'tamber-shared/team/worker-names'
import { useDeviceConnection, useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { showConfirm } from '@/ui/sheets/confirm'
import { useSessionScreen } from '../session-screen/session-screen-context'
import { createBrumeWorker, enableBrumeTeam } from './actions/team-actions'
import { describeBrumeError } from './actions/team-errors'
import { createTeamHost } from './actions/team-host'
import { buildBrumeEnableOptions } from './actions/worker-fields'
import { sendWorkerHome } from './archive-worker'
import { useBrumeWorkerForm } from './form/use-worker-form'
import { WorkerFormSheet } from './form/worker-form-sheet'
import { BrumeTeamPanelView } from './panel/team-panel'
import { placeOfWorker, useOpenCollabSession } from './use-open-team-worker'
import { useBrumeTeam } from './use-team'

/** The team that this task leads, and the way to another worker. */
export function TeamSheet({ visible, onClose }: { visible: boolean; onClose: () => void }) {
  const { t } = useTranslation()
  const { place, session, transport: tamber } = useSessionScreen()
  const { deviceId, sessionId } = place
  const { invoke } = useDeviceLinkOperations()
  const { connectionEpoch } = useDeviceConnection(deviceId)
  // A hidden sheet passes null, which empties the team and stops the requests; showing it again
  // loads the list afresh.
  const team = useBrumeTeam({ tamber, deviceId, leadSessionId: visible ? sessionId : null, connectionEpoch })
  const [page, setPage] = useState<'team' | 'worker'>('team')
  const workerForm = useBrumeWorkerForm({ deviceId, tamber, isActive: visible && page !== 'team' })
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const openSession = useOpenCollabSession(sessionId)
  const host = createTeamHost(deviceId, tamber, invoke)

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
      // This runs after success and failure alike, so the list ends up as the computer tells it.
      // It isn't awaited: the buttons are free again while the list still loads.
      void team.refresh()
    }
  }
  const archive = async (workers: readonly BrumeTeamWorker[]) => {
    // Whoever the computer keeps stays listed, with the reason.
    let failure: unknown = null
    // One worker after the other, and a failure doesn't end the loop. With three workers of whom
    // the second fails, the second returns to the list, the third is still sent home, and the
    // second's reason is thrown at the end. Of several failures the last one is kept.
    for (const worker of workers) {
      const putBack = team.dropWorker(worker)
      await sendWorkerHome({ host, leadSessionId: sessionId, leadDeviceId: deviceId, worker }).catch((reason) => {
        putBack()
        failure = reason
      })
    }
    // Thrown only after the loop, so that `run` can put the reason into words.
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
      // Both signs must agree that there is no team yet. A session that is already marked as lead
      // but has an empty list takes the other branch and gets a further worker.
      const isFirst = team.workers.length === 0 && session?.brumeRole !== 'lead'
      if (isFirst) await enableBrumeTeam(host, sessionId, buildBrumeEnableOptions(form, form.initialTask))
      else await createBrumeWorker(host, sessionId, form, team.workers)
      // From here on the request has succeeded. A failure skips these steps, so the form keeps
      // what was typed and stays open with the error.
      workerForm.remember(form, Boolean(session?.remoteHostId))
      workerForm.reset()
      setPage('team')
    }, 'session.collab.errors.createFailed')

  return (
    <>
      <ContextSheet
        visible={visible && page === 'team'}
        title={t('session.collab.title')}
        onClose={onClose}
        testID="collab.sheet"
      >
        <BrumeTeamPanelView
          {...team}
          error={error ?? team.error}
          busy={busy}
          onWorkerPress={(worker) => {
            onClose()
            openSession(placeOfWorker(worker, place))
          }}
          onWorkerLongPress={(worker) => void archiveOne(worker)}
          onCreateWorker={() => {
            // Both sheets show the same `error`, so one left from the list would otherwise appear
            // on the fresh form.
            setError(null)
            setPage('worker')
          }}
          onEndTeam={() => void endTeam()}
        />
      </ContextSheet>
      <WorkerFormSheet
        visible={visible && page === 'worker'}
        state={workerForm}
        submitLabel={t(busy ? 'session.collab.form.creating' : 'session.collab.form.create')}
        {...{ busy, error, onClose }}
        onSubmit={() => void create()}
        onBack={() => setPage('team')}
      />
    </>
  )
}
