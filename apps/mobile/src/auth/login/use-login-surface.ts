import { useRef } from 'react'
import { useAdaptiveWindow } from '@/ui/window/adaptive-window'
import { type LoginSurface, resolveLoginWindowSurface } from './login-surface'

/** The stage for the window without its keyboard: a window that only gets lower keeps the layout that it had. */
export function useLoginSurface(): LoginSurface {
  const window = useAdaptiveWindow()
  const full = useRef(window)
  if (window.width !== full.current.width || window.height >= full.current.height) full.current = window
  return resolveLoginWindowSurface(full.current)
}
