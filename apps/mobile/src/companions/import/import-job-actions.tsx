/*
 * Chooses the buttons under an import from the state that `importStateOf` derives, and wires them
 * to the model's `retry` and `dismissJob`.
 */
import { useTranslation } from '@/i18n/use-translation'
import type { MainWindowAction } from '@/ui/buttons/action-button'
import { MainWindowActionGroup } from '@/ui/buttons/action-group'
import type { CompanionImport } from './companion-import'
import type { importStateOf } from './import-job'

interface ActionsProps {
  model: CompanionImport
  state: ReturnType<typeof importStateOf>
  isBusy: boolean
  isOnline: boolean
  /** The user has seen how it ended. */
  onDone(): void
}

/** What can be done with an import that has gone out; nothing as long as it moves by itself. */
export function ImportJobActions({ model, state, isBusy, isOnline, onDone }: ActionsProps) {
  const { t } = useTranslation()
  // Retrying needs the connection, so it is also blocked offline; the two buttons that dismiss the
  // job are blocked only while busy.
  const again: MainWindowAction = {
    ...{ label: t('devices.companionImport.retry'), tone: 'primary', disabled: isBusy || !isOnline },
    ...{ onPress: () => void model.retry(), testID: 'companion.import.retry' },
  }
  const done: MainWindowAction = {
    ...{ label: t('devices.companionImport.done'), disabled: isBusy, testID: 'companion.import.done' },
    // `onDone` waits until the job is dismissed, and is not called if that fails.
    onPress: () => void model.dismissJob().then(onDone),
  }
  const discard: MainWindowAction = {
    ...{ label: t('devices.companions.automation.discard'), disabled: isBusy, testID: 'companion.import.discard' },
    // Dismisses the same way but without `onDone`, so the caller is not told that the user has
    // seen an end.
    onPress: () => void model.dismissJob(),
  }
  // Needs an entry for each state that `importStateOf` can return. `done` stands beside a primary
  // retry in `attention`; in `complete` it stands alone, so a copy of it gets the primary tone.
  const actions = {
    ...{ asking: [again], running: [again], unheard: [discard, again], attention: [done, again] },
    complete: [{ ...done, tone: 'primary' as const }],
  }[state]
  return <MainWindowActionGroup primaryActions={actions} />
}
