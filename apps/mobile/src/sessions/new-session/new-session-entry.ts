export interface NewSessionRequest {
  /** A ready-made first task, by its id. */
  suggestion?: string
}

/** Opens the flow in which a task begins. Null: the phone does not create sessions yet, and offers nothing that would. */
export const openNewSession: ((request: NewSessionRequest) => void) | null = null
