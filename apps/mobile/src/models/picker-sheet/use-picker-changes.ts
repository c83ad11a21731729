import { useRef, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'

/** One change at a time. What is asked for meanwhile is dropped, not queued: people look before they tap again. */
export function usePickerChanges(isReady: boolean) {
  const { t } = useTranslation()
  const isRunning = useRef(false)
  /** Another one once nobody waits for the running change any more. */
  const token = useRef({})
  const [state, setState] = useState<{ busy: boolean; error: string | null; notice: string | null }>({
    ...{ busy: false, error: null, notice: null },
  })

  async function transact(work: (isCurrent: () => boolean) => Promise<string | null>, failure = 'saveFailed') {
    if (isRunning.current || !isReady) return
    isRunning.current = true
    const own = token.current
    const isCurrent = () => token.current === own
    setState({ busy: true, error: null, notice: null })
    const told = (key: string | null) => key && t(`models.unified.${key}`)
    const outcome = await work(isCurrent).then(
      (notice) => ({ error: null, notice: told(notice) }),
      () => ({ error: told(failure), notice: null }),
    )
    isRunning.current = false
    setState({ busy: false, ...(isCurrent() ? outcome : { error: null, notice: null }) })
  }

  /** The user has gone elsewhere: what was said of the last change is of no interest there. */
  function leave(): void {
    token.current = {}
    setState(({ busy }) => ({ busy, error: null, notice: null }))
  }
  return { ...state, transact, leave }
}
