import { useTranslation } from '@/i18n/use-translation'
import { useBrumeWorkerForm } from '../../team/form/use-worker-form'
import { WorkerFormSheet } from '../../team/form/worker-form-sheet'
import type { NewSessionChoices } from './use-new-session-choices'

interface SheetProps {
  visible: boolean
  choices: NewSessionChoices
  onClose: () => void
}

/** The first agent of the team that the new task is to lead. Nothing begins before the task does. */
export function NewTeamSheet({ visible, choices, onClose }: SheetProps) {
  const { t } = useTranslation()
  const { device, transport: tamber, draft, choose, settleComputer } = choices
  const deviceId = device?.deviceId ?? ''
  const state = useBrumeWorkerForm({ deviceId, tamber, isActive: visible, initial: draft.team })
  return (
    <WorkerFormSheet
      {...{ visible, state, onClose }}
      submitLabel={t('session.collab.form.create')}
      onSubmit={() => {
        // Its model and its folder belong to this computer.
        settleComputer()
        choose({ team: state.form })
        state.remember(state.form)
        onClose()
      }}
    />
  )
}
