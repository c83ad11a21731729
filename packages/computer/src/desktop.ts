import type { Agents } from './agent/agents.ts'
import type { SharedScreen } from './channels/remote-desktop.ts'
import type { Activities } from './data/activities.ts'
import type { InputQueues } from './data/input-queues.ts'
import type { Interactions } from './data/interactions.ts'
import type { Sessions } from './data/sessions.ts'
import type { HostStore } from './data/store.ts'
import type { Subscriptions } from './data/subscriptions.ts'
import type { FilePeer } from './file-peer/file-peer.ts'
import type { FolderWatches } from './folder-watches.ts'
import type { HostGroups } from './groups/host-groups.ts'
import type { HistoryViews } from './history/history-views.ts'
import type { MediaFiles } from './media-files.ts'
import type { ComputerModels } from './models/computer-models.ts'
import type { Plugins } from './plugins/installed-plugins.ts'
import type { PluginNeeds } from './plugins/plugin-channel.ts'
import type { PluginSettingsPages } from './plugins/settings/settings-pages.ts'
import type { Scheduler } from './schedules/scheduler.ts'
import type { Blobs } from './sent-files/blobs.ts'
import type { SentFiles } from './sent-files/sent-files.ts'
import type { Teams } from './team/teams.ts'
import type { HostOptions } from './types.ts'
import type { WorkFolder } from './work-folder.ts'

/** To the phones that follow what the push is about. */
export type PushToPhones = (channel: string, payload: unknown, ownerStamp?: OwnerStamp) => void

/** Who is signed in on the computer; settings of one account must not reach another's phone as its own. */
export interface OwnerStamp {
  dataOwnerId: string
  ownerGeneration: number
}

/** Everything of the computer that a channel may use. */
export interface Desktop {
  options: HostOptions
  store: HostStore
  files: WorkFolder
  media: MediaFiles
  filePeer: FilePeer
  blobs: Blobs
  sentFiles: SentFiles
  sessions: Sessions
  activities: Activities
  interactions: Interactions
  pluginNeeds: PluginNeeds
  plugins: Plugins
  pluginSettings: PluginSettingsPages
  inputs: InputQueues
  subscriptions: Subscriptions
  models: ComputerModels
  history: HistoryViews
  watches: FolderWatches
  agents: Agents
  teams: Teams
  groups: HostGroups
  scheduler: Scheduler
  push: PushToPhones
  ownerStamp: OwnerStamp
  /** Null on a computer without a screen. */
  screen: SharedScreen | null
}
