import { useRef, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { useIsShown } from '@/lib/use-is-shown'
import { showConfirm } from '@/ui/sheets/confirm'
import { botGroupActionErrorText } from '../records/group-errors'

interface Question {
  title: string
  message: string
  confirmLabel: string
}

/** One change at a time, with a sentence when it fails. What ends after the sheet has gone says nothing. */
export function useSheetActions() {
  const { t } = useTranslation()
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const [notice, setNotice] = useState<string | null>(null)
  const inFlight = useRef(false)
  const isShown = useIsShown()
  const run = async (
    task: () => Promise<unknown>,
    failureKey = 'groupChat.groupSettings.saveFailed',
  ): Promise<boolean> => {
    if (inFlight.current) return false
    inFlight.current = true
    setBusy(true)
    setError(null)
    setNotice(null)
    const isDone = await task().then(
      () => true,
      (failure) => {
        if (isShown()) setError(botGroupActionErrorText(t, failure, failureKey))
        return false
      },
    )
    inFlight.current = false
    setBusy(false)
    // Also when the sheet went with the group that was left: the screen still has to follow.
    return isDone
  }
  const confirmed = async (question: Question, task: () => Promise<unknown>): Promise<boolean> => {
    if (inFlight.current) return false
    const isSure = await showConfirm({ ...question, cancelLabel: t('devices.common.cancel'), destructive: true })
    return isSure && isShown() ? run(task, 'groupChat.lifecycle.failed') : false
  }
  return { busy, error, setError, notice, setNotice, run, confirmed }
}
