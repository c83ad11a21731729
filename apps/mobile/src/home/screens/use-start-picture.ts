import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { appState } from '@/platform/device/app-state'
import { startPicture } from '@/platform/screen/start-picture'
import { showFirstScreen } from '@/ui/navigation/first-screen'
import type { ViewRef } from '@/ui/view-ref'

/** The next start begins with the home as it is when the user goes, unless it was in the middle of something. */
export function useStartPicture(home: RefObject<ViewRef | null>, isAtRest: boolean): void {
  useLayoutEffect(showFirstScreen, [])
  const atRest = useRef(isAtRest)
  useEffect(() => {
    atRest.current = isAtRest
  })
  useEffect(
    () =>
      appState.subscribe(() => {
        const isLeft = appState.get() === 'background'
        if (isLeft && atRest.current && home.current) startPicture.keep(home.current, getMobileAuthOwner().accountKey)
      }),
    [home],
  )
}
