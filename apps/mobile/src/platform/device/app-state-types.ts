export type AppStateValue = 'active' | 'background'

/** Whether the user has the app before them. */
export interface AppStateSource {
  get(): AppStateValue
  subscribe(listener: () => void): () => void
}
