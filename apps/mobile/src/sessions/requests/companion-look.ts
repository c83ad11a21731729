import { createContext, type ReactNode } from 'react'

export interface CompanionIdentity {
  name: string
  avatar?: ReactNode
}
/** In chats a request is asked by somebody, and looks quieter than on the screen of a task. */
export interface CompanionLook {
  companion: boolean
  identity: CompanionIdentity | null
  /** The avatar stands beside the whole panel, so that no card repeats it. */
  hangsFromAvatar: boolean
}
export const CompanionLookContext = createContext<CompanionLook>({
  companion: false,
  identity: null,
  hangsFromAvatar: false,
})
