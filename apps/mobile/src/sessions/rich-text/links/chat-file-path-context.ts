import { createContext } from 'react'
import type { StatPath } from './path-verdicts'

export interface ChatPathTarget {
  kind: 'file' | 'directory'
  /** Below the task's folder; null elsewhere. */
  relPath: string | null
  absPath: string
  line?: number
}
/** What a conversation knows of its files. Without it, paths are text. */
export interface ChatFilePaths {
  deviceId: string
  sessionId: string
  workdir: string
  remoteHostId?: string
  statPath: StatPath
  onOpenPath(target: ChatPathTarget): void
  onLongPressPath?(target: ChatPathTarget): void
}
export const ChatFilePathContext = createContext<ChatFilePaths | null>(null)
