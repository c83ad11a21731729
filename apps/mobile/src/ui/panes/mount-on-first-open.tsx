import { type ReactNode, useRef } from 'react'

/** Builds a sheet or menu when it is first opened; it then stays, with its state and its way out. */
export function MountOnFirstOpen({ open, children }: { open: boolean; children: () => ReactNode }): ReactNode {
  const opened = useRef(open)
  if (open) opened.current = true
  return opened.current ? children() : null
}
