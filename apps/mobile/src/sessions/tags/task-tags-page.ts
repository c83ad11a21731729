import { useCallback, useRef, useState } from 'react'
import type { useTranslation } from '@/i18n/use-translation'

export type TaskTagsPage = 'add' | 'edit' | null

export const taskTagsPageTitle = (page: TaskTagsPage, t: ReturnType<typeof useTranslation>['t']): string => {
  if (page === 'add') return t('taskTags.add')
  return page === 'edit' ? t('taskTags.editTitle') : t('taskTags.title')
}

/** Which page the panel shows, for the frame around it that has the title and the way back. */
export function useTaskTagsNativePage() {
  const [shown, setShown] = useState<{ page: TaskTagsPage; backDisabled: boolean }>({ page: null, backDisabled: false })
  const latestBack = useRef(() => {})
  return {
    ...shown,
    back: useCallback(() => latestBack.current(), []),
    onPageChange: useCallback((page: TaskTagsPage, back: () => void, backDisabled = false) => {
      latestBack.current = back
      setShown({ page, backDisabled })
    }, []),
  }
}
