import {
  CLIPBOARD_CHUNK_CHARS,
  type ClipboardContentRequest,
  parseClipboardContent,
} from 'tamber-shared/remote-desktop/clipboard-content'
import { invalidRequest, Refusal } from '../refusal.ts'
import type { HostScreen } from './host-screen.ts'

interface Transfer {
  text: string
  /** What a phone sends has this length; null for what it reads. */
  length: number | null
  version: string | undefined
}

/** Carries the clipboard in pieces. What builds on an older clipboard never takes the place of a newer one. */
export class ClipboardTransfers {
  private readonly screen: HostScreen
  private readonly transfers = new Map<string, Transfer>()

  constructor(screen: HostScreen) {
    this.screen = screen
  }

  async answer(request: ClipboardContentRequest): Promise<unknown> {
    const { version } = request
    switch (request.action) {
      case 'copy': {
        const { content, version: current } = await this.screen.readClipboard()
        if (version !== undefined && version !== current) throw new Refusal('CLIPBOARD_CHANGED', 'Copied anew')
        if (content === '') throw new Refusal('CLIPBOARD_EMPTY', 'Nothing was copied')
        const { length } = content
        if (request.inline && length <= CLIPBOARD_CHUNK_CHARS) return { length, data: content }
        return { length, id: this.open({ text: content, length: null, version }) }
      }
      case 'paste':
        return { version: await this.write(request.data, version) }
      case 'begin':
        return { id: this.open({ text: '', length: request.length, version }) }
      case 'read': {
        const { text } = this.require(request.id)
        return { data: text.slice(request.offset, request.offset + CLIPBOARD_CHUNK_CHARS) }
      }
      case 'write': {
        const transfer = this.require(request.id)
        const room = (transfer.length ?? 0) - transfer.text.length
        if (request.offset !== transfer.text.length || request.data.length > room)
          throw invalidRequest('This piece does not follow the last one')
        transfer.text += request.data
        return null
      }
      case 'commit': {
        const transfer = this.require(request.id)
        this.transfers.delete(request.id)
        if (transfer.text.length !== transfer.length) throw invalidRequest('Some of it is missing')
        parseClipboardContent(transfer.text)
        return { version: await this.write(transfer.text, transfer.version) }
      }
      case 'cancel':
        this.transfers.delete(request.id)
        return null
    }
  }

  clear(): void {
    this.transfers.clear()
  }

  private async write(content: string, basedOn: string | undefined): Promise<string> {
    const version = await this.screen.writeClipboard(content, basedOn)
    if (version === null) throw new Refusal('CLIPBOARD_CHANGED', 'Something else was copied meanwhile')
    return version
  }
  private open(transfer: Transfer): string {
    const id = globalThis.crypto.randomUUID()
    this.transfers.set(id, transfer)
    return id
  }
  private require(id: string): Transfer {
    const transfer = this.transfers.get(id)
    if (!transfer) throw invalidRequest('No such transfer')
    return transfer
  }
}
