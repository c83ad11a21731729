import { useEffect, useRef } from 'react'
import { subscribeBackButton } from '@/platform/device/back-button'

/** While something is open in a screen that is in front, Back and Escape close it before they leave the screen. */
export function useBackCloses(isOpen: boolean, close: () => void): void {
  const latest = useRef(close)
  latest.current = close
  useEffect(() => {
    if (!isOpen) return
    return subscribeBackButton(() => {
      latest.current()
      return true
    })
  }, [isOpen])
}
