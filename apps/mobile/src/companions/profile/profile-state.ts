import type { RemoteText } from '@/resources/remote-text'
import {
  type CompanionProfileAction,
  type CompanionProfileData,
  type CompanionProfilePanel,
  type FormValues,
  panelOf,
  profileFormDirty,
} from './profile-data'

export type ProfileFailure = 'load' | 'gone' | 'outdated' | 'save' | 'delete' | 'wrongName' | 'nameTaken' | 'tooLong'

/** It heals with the next read; the others tell what became of a change. */
export const isReadFailure = (failure: ProfileFailure | null): boolean =>
  failure === 'load' || failure === 'gone' || failure === 'outdated'

/** A page that is read by itself, and its panel whose form is open. */
interface OpenEditor {
  id: string
  /** As the row called it that led here, until the page itself says. */
  title?: RemoteText
  data: CompanionProfileData | null
  openPanel: string | null
  isLoading: boolean
}

export interface ProfileState {
  /** "home", "editor", "memoryEntries" or the id of one of the companion's own panels. */
  page: string
  home: CompanionProfileData | null
  editor: OpenEditor | null
  /** Null while nothing was changed: the form shows what the computer says. */
  draft: FormValues | null
  /** The computer's newer page, where the same was changed on both sides. */
  conflict: CompanionProfileData | null
  isBusy: boolean
  failure: ProfileFailure | null
  toast: RemoteText | null
  /** The sheet makes room for the choice of a model. */
  phase: 'open' | 'closing-profile' | 'picker'
}

export interface ProfilePorts {
  companionId: string
  read(pageId: string): Promise<CompanionProfileData>
  /** Resolves to the computer's answer as it came. */
  run(pageId: string, actionId: string, input: object): Promise<unknown>
  /** Whether the computer takes a request of this size. */
  fits(pageId: string, actionId: string, input: object): boolean
  isOnline(): boolean
  confirm(action: CompanionProfileAction): Promise<boolean>
  mayDiscard(): Promise<boolean>
  /** The memory looks after its own pages: false when it has none to go back from, or when it must stay. */
  memory: { back(): Promise<boolean>; flush(): Promise<boolean> }
  close(): void
  onClosed(end: { isDeleted: boolean; taskId: string | null }): void
}

/** The panel whose form is before the user. */
export function formPanelOf({ page, home, editor }: ProfileState): CompanionProfilePanel | undefined {
  if (page !== 'editor') return panelOf(home, page)
  return editor?.openPanel ? panelOf(editor.data, editor.openPanel) : undefined
}

export function isDraftDirty(state: ProfileState): boolean {
  const panel = formPanelOf(state)
  return panel !== undefined && state.draft !== null && profileFormDirty(panel, state.draft)
}

/** The state with other contents of the page on show. */
export const withShownPage = ({ page, editor }: ProfileState, data: CompanionProfileData): Partial<ProfileState> =>
  page === 'editor' ? { editor: editor && { ...editor, data, isLoading: false } } : { home: data }
