import { createContext, useContext } from 'react'

/** What a question card of a conversation may need to sign the user in somewhere; null where nobody offers it. */
export const AskCardAuthContext = createContext<unknown>(null)

export function useAskCardAuth(): unknown {
  return useContext(AskCardAuthContext)
}
