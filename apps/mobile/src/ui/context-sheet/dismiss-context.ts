import { createContext } from 'react'

/** Runs an action after the sheet around it has left the screen; at once where there is no sheet. */
export const ContextSheetDismissContext = createContext<(action: () => void) => void>((action) => action())
