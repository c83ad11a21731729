/*
 * Runs commands from the app on the shared peer runtime and posts results, closings and file bytes
 * back as JSON. The bytes of a receive leave through `write`, whose promise waits in `writes`
 * until the app answers with the same id. The message handler is in place before 'ready' is
 * posted, so a command sent in response finds it.
 */
import { encodeBase64 } from 'tamber-shared/base64'
import { createFilePeerRuntime } from 'tamber-shared/file-peer/runtime'
import type { HostPage } from '@/platform/views/embedded-page-types'
import type { PeerFileCommand, PeerFilePageMessage, PeerFileWriteReply } from '../page-messages'

declare const hostPage: HostPage

const post = (message: PeerFilePageMessage) => hostPage.post(JSON.stringify(message))
const runtime = createFilePeerRuntime({ closed: (connection) => post({ type: 'closed', connection }) })
const writes = new Map<string, (ok: boolean) => void>()
let lastWrite = 0

/** Resolves when the app has the bytes on its disk. */
function write(connection: string, offset: number, bytes: Uint8Array): Promise<void> {
  const id = String(++lastWrite)
  return new Promise((resolve, reject) => {
    writes.set(id, (ok) => (ok ? resolve() : reject(new Error('refused'))))
    post({ type: 'write', id, args: [connection, offset, encodeBase64(bytes)] })
  })
}

function run({ action, args }: PeerFileCommand): unknown {
  switch (action) {
    case 'offer':
      return runtime.offer(...args)
    case 'answer':
      return runtime.answer(...args)
    case 'receive': {
      const [connection, ticket, size] = args
      return runtime.receive(connection, ticket, size, (offset, bytes) => write(connection, offset, bytes))
    }
    case 'invoke':
      return runtime.invoke(...args)
    case 'stats':
      return runtime.stats(...args)
    case 'close':
      return runtime.close(...args)
  }
}

hostPage.onmessage = async (text) => {
  const message: PeerFileCommand | PeerFileWriteReply = JSON.parse(text)
  // Only a write reply carries `type`; a command has `action` instead. The entry is deleted after
  // use, so a second reply with the same id does nothing.
  if ('type' in message) {
    writes.get(message.id)?.(message.ok)
    writes.delete(message.id)
    return
  }
  const { id } = message
  try {
    // Each call of the handler awaits only its own command, so the write replies that a receive
    // depends on still get through while it runs.
    post({ type: 'reply', id, ok: true, result: await run(message) })
  } catch {
    post({ type: 'reply', id, ok: false })
  }
}
post({ type: 'ready' })
