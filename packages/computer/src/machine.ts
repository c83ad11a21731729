import type { MachineStatus } from 'tamber-shared/machine-status'
import type { InputHandoffPicture } from 'tamber-shared/plugin-channel/input-handoff'
import type { Packing } from './packing.ts'

export interface DiskEntry {
  kind: 'file' | 'dir' | 'symlink'
  size: number
  mtimeMs: number
}

/** The files of a machine. Paths are absolute, with "/" between their parts; whatever is written gets its folder. */
export interface Disk {
  /** Null for what is not there. A link stands for what it leads to. */
  stat(path: string): DiskEntry | null
  /** The same of a link itself. */
  lstat(path: string): DiskEntry | null
  /** With all links resolved; null for what is not there. */
  realPath(path: string): Promise<string | null>
  list(folder: string): Promise<{ name: string; kind: DiskEntry['kind'] }[]>
  makeFolder(path: string): void
  /** Both throw an error with the code "ENOENT" for what is not there. */
  read(path: string): Promise<Uint8Array>
  readNow(path: string): Uint8Array
  write(path: string, content: string | Uint8Array): Promise<void>
  /** For the owner's eyes alone when it is secret. */
  writeNow(path: string, content: string | Uint8Array, isSecret?: boolean): void
  append(path: string, content: string | Uint8Array): Promise<void>
  rename(from: string, to: string): Promise<void>
  /** Nothing happens when it is gone already. */
  remove(path: string): Promise<void>
  /** The SHA-256 of a file of any size, as hex. */
  digest(path: string): Promise<string>
  /** Stays the same file when another takes its name. */
  open(path: string): Promise<OpenFile>
  /** What changes in one folder, without those below it. Throws for a folder that is not there. */
  watch(folder: string, onChange: (event: string, name: string | null) => void): { close(): void }
}
export interface OpenFile {
  /** Less than asked at the end of the file. */
  read(at: number, length: number): Promise<Uint8Array>
  close(): Promise<void>
}

export interface CommandOutcome {
  output: string
  failed: boolean
}

/** All that a computer needs of the machine it runs on. What is absent, the computer refuses. */
export interface Machine {
  disk: Disk
  system: { platform: string; arch: string; osVersion: string }
  /** Scripts do it otherwise. */
  packing?: Packing
  /** Runs a command for a limited time. Neither it nor what it starts outlives the signal. */
  run?: (command: string, place: { cwd: string; home: string }, signal: AbortSignal) => Promise<CommandOutcome>
  /** Puts what lies in a folder under git. */
  beginRepository?: (folder: string, message: string) => void
  /** Files of every kind, by their paths. */
  sampleFiles?: () => Record<string, string | Uint8Array>
  figures?: (folder: string) => Promise<Pick<MachineStatus, 'cpu' | 'memory' | 'disk'>>
  /** Ways to phones past the relay. */
  createPeer?: (configuration?: RTCConfiguration) => RTCPeerConnection
  thumbnail?: (path: string) => Promise<{ dataBase64: string; mimeType: string; width: number; height: number }>
  drawCode?: (text: string) => Promise<InputHandoffPicture>
}

/** As machines say it. */
export const notThere = (path: string) =>
  Object.assign(new Error(`ENOENT: no such file or directory, open '${path}'`), { code: 'ENOENT' })
