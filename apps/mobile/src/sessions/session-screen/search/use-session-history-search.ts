import { useCallback, useEffect } from 'react'
import { useStore } from '@/lib/use-store'
import { useSessionScreen } from '../session-screen-context'

/** Whether the search lies over the conversation. A link opens it with the flag "1", and again with another key. */
export function useSessionHistorySearch(
  flag: string | undefined,
  key: string | undefined,
): [open: boolean, setOpen: (open: boolean) => void] {
  const { sheet } = useSessionScreen()
  const open = useStore(sheet, (shown) => shown?.kind === 'search')
  const setOpen = useCallback((next: boolean) => sheet.set(next ? { kind: 'search' } : null), [sheet])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another key is another wish
  useEffect(() => {
    if (flag === '1') setOpen(true)
  }, [flag, key, setOpen])
  return [open, setOpen]
}
