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
  const { device, transport, draft, choose } = choices
  const state = useBrumeWorkerForm(transport, visible, draft.team)
  return (
    <WorkerFormSheet
      {...{ visible, state, onClose }}
      deviceId={device?.deviceId ?? ''}
      submitLabel={t('session.collab.form.create')}
      onSubmit={() => {
        choose({ team: state.form })
        onClose()
      }}
    />
  )
}
