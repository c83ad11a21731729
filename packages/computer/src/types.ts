import type { RegistryProvider } from 'model-providers/provider-registry'
import type { Clock } from 'tamber-shared/clock'
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import type { OpenRecord } from 'tamber-shared/records'
import type { HostCompanionCloud } from './companions/home/companion-cloud.ts'
import type { HostStore } from './data/store.ts'
import type { Desktop } from './desktop.ts'
import type { HostGroupWork } from './groups/group-turn.ts'
import type { Machine } from './machine.ts'
import type { HostProviderShares } from './models/received-shares.ts'
import type { Desk, HostScreen } from './remote-desktop/host-screen.ts'
import type { RemoteWorkers } from './team/teams.ts'

/**
 * One open connection of a computer to the relay. It carries what a socket would: the computer sends `hello`, gets
 * `hello-ack`, and its frames pass the same checks, routing and faults as the phone's.
 */
export interface HostConnection {
  readonly deviceId: string
  readonly isOpen: boolean
  /** Frames for a closed connection are lost, as on a socket. */
  send(envelope: DeviceLinkEnvelope): void
  /** Returns its own unsubscribe. Nothing arrives before the call that connected has returned. */
  onEnvelope(listener: (envelope: DeviceLinkEnvelope) => void): () => void
  /** Called once, also after `close`. The computer connects again by itself (1 s later is soon enough). */
  onClose(listener: (code: number, reason: string) => void): () => void
  close(code?: number, reason?: string): void
}

export interface HostRelayLink {
  /** Never throws: while the relay is away, the connection closes again with code 1006. */
  connect(): HostConnection
}

/** The account's object storage, as the computer uses it for files that are too large for a frame. */
export interface HostObjects {
  /** Resolves to the `ossKey` under which the phone presigns a download. Nobody but that phone need be able to read it. */
  put(name: string, bytes: Uint8Array, mimeType: string, peerId?: string): Promise<string>
  /** Null for what is gone, and for what is not this account's. */
  get(ossKey: string): Promise<Uint8Array | null>
}

/** Sharing a session with people of other accounts; the cloud keeps who takes part. */
export interface HostSharedTasks {
  /** The open shared task of a session, in the form of `GET /api/device-link/shared-tasks/<id>`. */
  ofSession(sessionId: string): object | null
  create(sessionId: string, title: string): { sharedTaskId: string; revision: number }
  /** Under which the others see whoever shares. */
  ownerName(): string
  /** These two throw an error with a `code` when the task is not this account's. */
  invite(sharedTaskId: string): { sharedTaskId: string; invitation: string }
  close(sharedTaskId: string): void
}

/** Where the cloud has the catalogue of models, and says which of them the account may use. */
export interface HostModelService {
  /** Without a trailing "/". */
  origin: string
  /** Names the computer's account. */
  authorization: string
  /** How long a whole answer may take; the usual time where it isn't said. */
  patienceMs?: number
  log(line: string): void
}

/** Runs git in a folder; its words are the output, or the reason why it failed. */
export type RunGit = (args: string[], cwd: string) => Promise<{ failed: boolean; output: string }>

/** A program that runs beside the computer's own. */
export interface PluginProcess {
  send(message: unknown): void
  stop(): void
}
/** The plugins that this machine has, installed or not: a folder each, with a manifest, pages and a program. */
export interface PluginFolders {
  names(): string[]
  /** Of all files in a folder, relative to it. */
  paths(folder: string): string[]
  read(folder: string, path: string): Uint8Array
  run(folder: string, events: { onMessage: (message: unknown) => void; onEnd: () => void }): PluginProcess
}

export interface HostOptions {
  store: HostStore
  machine: Machine
  /** Fills a new computer. Without it, it is one of a gardener who has used it for a while. */
  seed?: (desktop: Desktop) => void
  relay: HostRelayLink
  objects: HostObjects
  /** Absent where nothing can be shared. */
  sharedTasks?: HostSharedTasks
  /** Tells the cloud how many tasks wait, run, or have ended unseen. */
  reportTasks?: (counts: { waiting: number; running: number; unread: number }) => void
  /** Absolute path of a folder that belongs to this computer alone; it may not exist yet. */
  workFolder: string
  clock: Clock
  /** Absent on a computer without git. */
  git?: RunGit
  /** Absent where no plugins can run. */
  plugins?: PluginFolders
  /** Reads what a server on this machine answers. Absent where none can run. */
  readLocalPage?: (url: string) => Promise<{ status: number; mime: string; bytes: Uint8Array }>
  /** Begins a sign-in at a service of somebody else's. Absent where none can be reached. */
  signInAt?: (service: string, onAllowed: () => void) => { url: string; userCode: string }
  /** Where the owner's companions live. Absent where there is no cloud that they could live in. */
  companionCloud?: HostCompanionCloud
  /** What groups in the cloud want of this computer's bots. Absent where there is no such cloud. */
  groupWork?: HostGroupWork
  /** Absent on a computer that only knows what it carries. */
  modelService?: HostModelService
  /** What others lend to the owner of this computer. */
  providerShares?: HostProviderShares
  /** Opens the screen, with programs that work in this folder. Absent on a computer that has none. */
  openScreen?: (folder: string) => HostScreen
  name: string
  deviceId: string
  /** Who is signed in on the computer; also the `dataOwnerId` of its owner stamps. */
  accountId: string
  /** The account's first computer has other models than the ones that follow. */
  isFirst?: boolean
  /** The account's other computers, as they are now. */
  neighbours?: () => {
    deviceId: string
    name: string
    isRunning: boolean
    /** What its agents can use, as it is now. */
    providers: () => readonly RegistryProvider[]
    /** Absent while the computer is off. */
    workers?: RemoteWorkers
    /** What it can do for companions of the cloud. */
    companionLevel?: number
  }[]
  /** 1 is a person's speed, 0 as fast as it goes. Without it, SANDBOX_AGENT_PACE says. */
  agentPace?: number
}

export interface ScreenChange {
  enabled?: boolean
  permissions?: { screenRecording: string; accessibility: string }
  /** False: it never gets further than still pictures. */
  video?: boolean
  /** False: what it plays cannot be recorded. */
  sound?: boolean
  /** Its desktop has several work spaces and a menu of its own. */
  workspaces?: boolean
  /** The way of the video breaks; it may come again. */
  cutsVideo?: boolean
  /** Whoever looks is sent away. */
  endsViewing?: boolean
}

export interface TeammateChange {
  /** Its setup begins at this stage; "failed" waits for another try. */
  stage?: 'profile' | 'failed'
  /** The computer goes on with it in a new conversation. */
  moves?: boolean
  /** The user may no longer reach it. */
  leaves?: boolean
  /** Its record in lists can't be read. */
  isSpoilt?: boolean
  /** What its owner changes on its pages, by page and field, such as {"memory:fern/1": {"body": "…"}}. */
  edits?: Record<string, Record<string, string | boolean>>
}

/** What `createHost(options: HostOptions): Host` in `create-host.ts` returns. */
export interface Host {
  /** Connects and serves until `stop`. */
  start(): void
  /** Ends runs, timers and child processes as a killed program would; what is stored stays for the next start. */
  stop(): Promise<void>
  /** As the owner would in the settings of the computer; stays so after a restart. */
  setRemoteControl?(isEnabled: boolean): void
  /** How many phones are reached past the relay. */
  directPaths?(): number
  /** The next answer on a direct path is lost, and all these paths with it. */
  failDirectPaths?(): void
  refuseNextDecision?(): void
  /** Its agents stand still, in the middle of what they do, until they are let go. */
  holdAgents?(isHeld: boolean): void
  /** For so long it takes nothing in and says nothing, on whatever way, though it stays connected. */
  hang?(ms: number): void
  /** As its owner sets it at the desk, or as the machine fails. */
  setScreen?(change: ScreenChange): Promise<void>
  /** What somebody in front of it would notice. */
  desk?(): Promise<Desk | undefined>
  /** The next call of this channel is done at once and answered so much later. */
  delayNextAnswer?(channel: string, ms: number): void
  /** The next call of this channel is refused; with a text, the next one whose arguments hold it. */
  refuseNextCall?(channel: string, holding?: string): void
  hangAfterNextCall?(channel: string): void
  /** So much of the week's quota is used up; null: it no longer says anything about quotas. */
  setQuota?(providerId: string, usedPercent: number | null): void
  /** Its owner signs in to a provider with so many models. */
  offerModels?(count: number): void
  /** Asks the cloud at once for a new catalogue and for what the account may use. */
  refreshModels?(): Promise<void>
  /** What its agents can use. */
  readonly workers?: RemoteWorkers
  providers?(): readonly RegistryProvider[]
  /** The same without anything that only this computer may know. */
  lends?(): readonly RegistryProvider[]
  /** From now on it is one of those that don't open these channels to phones. */
  closeChannels?(names: readonly string[]): void
  /** As the owner does at the desk; the change has the form in which phones send it. */
  changeFavorite?(change: unknown): void
  /** As the owner does in the sidebar; null takes the name away. */
  nameProject?(path: string, alias: string | null): void
  /** As its owner does there; the input has the form in which phones send it. */
  addAutomation?(input: OpenRecord): { id: string }
  /** As if its time had come. */
  runAutomation?(id: string): void
  /** As from another phone. */
  addWorkers?(leadSessionId: string, count: number, task?: string): void
  /** Another computer of the account has come or gone. */
  noticeNeighbour?(deviceId: string): void
  changeTeammate?(id: string, change: TeammateChange): void
  /** What it can do for companions of the cloud; another level is that of an older program. */
  companionLevel?(): number
  setCompanionLevel?(level: number): void
}
