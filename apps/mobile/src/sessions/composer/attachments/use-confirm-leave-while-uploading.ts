import { usePreventRemove } from 'expo-router/react-navigation'
import { useCallback, useRef, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { showConfirm } from '@/ui/sheets/confirm'

/**
 * Asks before the screen is left while files are on their way. The returned check tells whoever waits for them whether
 * the user has given them up.
 */
export function useConfirmLeaveWhileUploading(enabled: boolean): () => Promise<boolean> {
  const { t } = useTranslation()
  const [hasDiscarded, setDiscarded] = useState(false)
  /** Of the last question, or of the one that is open. */
  const answer = useRef<Promise<boolean>>(Promise.resolve(false))
  const isAsking = useRef(false)
  usePreventRemove(enabled && !hasDiscarded, ({ repeat }) => {
    if (isAsking.current) return
    isAsking.current = true
    answer.current = showConfirm({
      title: t('session.leaveWhileUploading.title'),
      message: t('session.leaveWhileUploading.body'),
      cancelLabel: t('session.leaveWhileUploading.stay'),
      confirmLabel: t('session.leaveWhileUploading.discard'),
      destructive: true,
      cancelable: true,
    }).then((isLeaving) => {
      isAsking.current = false
      if (isLeaving) {
        setDiscarded(true)
        repeat()
      }
      return isLeaving
    })
  })
  return useCallback(() => answer.current, [])
}
