import WebSocket from 'ws'
import { WriteGroups } from '../storage/write-groups'
import { refusePlainHttp } from './plain-http'
import type { PlatformSocket, SocketOptions } from './sockets-types'

class GroupingSocket extends WebSocket {
  private groups: WriteGroups | null = null

  constructor(url: string, options: SocketOptions) {
    super(url, options)
    this.once('upgrade', ({ socket }) => {
      this.groups = new WriteGroups(socket)
    })
  }

  override send(data: string | Uint8Array): void {
    if (this.groups) this.groups.add(() => super.send(data))
    else super.send(data)
  }
}

export function openSocket(url: string, { headers }: SocketOptions = {}): PlatformSocket {
  refusePlainHttp(url)
  return new GroupingSocket(url, { headers }) as unknown as PlatformSocket
}
