import { compareMessageOrder } from '@/device-link/remote-sync/message-window-paging'
import { projectLargeSettledToolInputs } from '../../presentation/tools/tool-input-projection'
import { shallowRecordEqual } from '../record-equality'
import { messageNames, type RemoteMessage } from './message-identity'

/**
 * In the order of the host, rows of one moment as they were given. Of large inputs of finished tool calls only a summary
 * stays in memory.
 */
export function normalizeMessages(rows: readonly RemoteMessage[]): RemoteMessage[] {
  return projectLargeSettledToolInputs([...rows].sort(compareMessageOrder))
}

export function remoteMessageListsEqual(a: readonly RemoteMessage[], b: readonly RemoteMessage[]): boolean {
  return a === b || (a.length === b.length && a.every((row, at) => shallowRecordEqual(row, b[at] as RemoteMessage)))
}

/** Rows of which each message stands there once, under whichever of its names it came. */
export class MessageMerge {
  private readonly rows: (RemoteMessage | null)[] = []
  private readonly places = new Map<string, number>()

  constructor(rows: readonly RemoteMessage[]) {
    for (const row of rows) this.put(row)
  }

  find(row: RemoteMessage): RemoteMessage | undefined {
    for (const name of messageNames(row)) {
      const at = this.places.get(name)
      if (at !== undefined && this.rows[at]) return this.rows[at]
    }
    return undefined
  }

  /** In the place of the same message, else at the end. */
  put(row: RemoteMessage): void {
    const names = messageNames(row)
    const held = names.flatMap((name) => this.places.get(name) ?? []).filter((at) => this.rows[at])
    const place = held[0] ?? this.rows.length
    // Text that streamed under one name and a row that came under the other are one message from now on.
    for (const at of held) this.rows[at] = null
    this.rows[place] = row
    for (const name of names) this.places.set(name, place)
  }

  remove(row: RemoteMessage): void {
    for (const name of messageNames(row)) {
      const at = this.places.get(name)
      if (at !== undefined) this.rows[at] = null
    }
  }

  list(): RemoteMessage[] {
    return normalizeMessages(this.rows.filter((row) => row !== null))
  }
}
