import type { RemoteSessionListItem } from '../tasks/session-list-item'

/** The home's entry for one computer, or for all of them. */
export interface MobileHomeDeviceFilter {
  /** "all", or the device id. */
  readonly id: string
  readonly deviceId: string | null
  readonly label: string
  readonly statusLabel: string
  /** The computer's access state, "unknown" where the directory does not name it. */
  readonly state: string
  readonly available: boolean
  readonly selected: boolean
  readonly sessionCount: number
  readonly waitingCount: number
}

/** The tasks of one project of one computer. */
export interface MobileHomeProject {
  readonly key: string
  readonly kind?: 'zephyn-make'
  readonly deviceId: string | null
  readonly deviceName: string
  readonly title: string
  readonly subtitle: string
  readonly workingDir: string
  readonly latestActivityAt: string
  readonly pendingInteractionCount: number
  readonly sessionCount: number
  readonly sessions: readonly RemoteSessionListItem[]
}

/**
 * Why the home is empty: no computer is known, none can be reached, the search or filter leaves nothing, or there is no
 * task yet.
 */
export type HomeEmptyKind = 'noDevice' | 'search' | 'archived' | 'noTasks'
/** Why no computer can be used, where some are known. */
export interface HomeNoDevice {
  readonly reason: 'offline' | 'remoteDisabled' | 'accessRevoked'
  readonly devices: readonly { readonly name: string }[]
}

export interface MobileHomePresentation {
  readonly selectedDeviceId: string | null
  readonly deviceFilters: readonly MobileHomeDeviceFilter[]
  readonly primaryDevice: MobileHomeDeviceFilter | null
  readonly pinned: readonly RemoteSessionListItem[]
  /** Tasks without a project. */
  readonly chats: readonly RemoteSessionListItem[]
  readonly projects: readonly MobileHomeProject[]
  readonly emptyKind: HomeEmptyKind
  readonly emptyNoDevice?: HomeNoDevice
  readonly emptyTitle: string
  readonly emptyCopy: string
}
