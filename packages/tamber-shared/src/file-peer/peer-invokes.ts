import { FILE_BROWSER_REMOTE_OP_CHANNEL } from '../event-topics.ts'
import { isRecord, type PlainRecord } from '../is-record.ts'
import { REMOTE_DESKTOP_CHANNEL } from '../remote-desktop/protocol.ts'
import { FILE_PEER_CHANNEL } from './file-peer-messages.ts'

const onlyArgument = (args: readonly unknown[]): PlainRecord | null =>
  args.length === 1 && isRecord(args[0]) ? args[0] : null

/** The calls that may go past the relay: reads that do no harm when they are made twice. */
export function canUsePeerInvoke(channel: string, args: readonly unknown[]): boolean {
  const request = onlyArgument(args)
  if (channel === FILE_BROWSER_REMOTE_OP_CHANNEL) return request?.op === 'listDir' || request?.op === 'readFile'
  if (channel !== REMOTE_DESKTOP_CHANNEL || request?.op !== 'clipboardContent') return false
  return request.action === 'read' || request.action === 'write'
}

/** The calls that a computer takes there. */
export function canServePeerInvoke(channel: string, args: readonly unknown[]): boolean {
  if (canUsePeerInvoke(channel, args)) return true
  const request = channel === FILE_PEER_CHANNEL ? onlyArgument(args) : null
  return request?.action === 'attachment' || (request?.action === 'open' && request.range !== undefined)
}
