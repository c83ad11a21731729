/*
 * Keeps up to MAX_CONNECTIONS WebRTC connections in one map, which all methods share. The reading
 * side calls `offer`, passes the text on, gives the reply to `answer`, and may then use `receive`
 * and `invoke`. The serving side calls `accept` and from then on works through the callbacks of
 * its host. Every end passes through `close`, which takes the entry out of the map before anything
 * else. Callbacks that fire later compare their connection with the map, because the same id may
 * belong to a newer one by then.
 */
import { FileReceiver } from './file-receiver.ts'
import { type SendStats, serveRequests, serveStreams } from './file-sender.ts'
import { FilePeerError, MAX_CONNECTIONS } from './limits.ts'
import { RpcChannel } from './rpc-channel.ts'
import { describeTransport } from './transport-stats.ts'

const GATHERING_MS = 4_000
const OPENING_MS = 8_000
const DISCONNECT_GRACE_MS = 15_000
const REQUESTS = 'files-v1'
/**
 * describeTransport compares the label with this same text, so both have to change together.
 */
const STREAMS = 'files-v2'
const RPC = 'reads-v1'

/** Whoever runs the runtime. Only a side that serves needs more than `closed`. */
export interface FilePeerRuntimeHost {
  /** Once for each connection; no reason when the other side broke the rules. */
  closed?(connection: string, reason?: string): void
  /** Serves a call. A rejection ends the connection: failures belong into the answer. */
  invoke?(connection: string, text: string, body?: Uint8Array): Promise<string>
  read?(connection: string, ticket: string, offset: number): Promise<string>
  readBatch?(connection: string, ticket: string, offset: number, maxBytes: number): Promise<string>
}

/**
 * `dc` carries files and `rpc` small calls; either stays null until its channel exists. `receiver`
 * is set only while a file is coming in.
 */
interface Connection {
  id: string
  pc: RTCPeerConnection
  dc: RTCDataChannel | null
  rpc: RpcChannel | null
  receiver: FileReceiver | null
  sendStats: () => SendStats | null
  disconnectTimer: ReturnType<typeof setTimeout> | undefined
}
type CreatePeer = (configuration: RTCConfiguration) => RTCPeerConnection
type Write = (offset: number, bytes: Uint8Array) => Promise<void>

/** Files and small calls between a phone and a computer: one side offers and reads, the other accepts and serves. */
export function createFilePeerRuntime(
  host: FilePeerRuntimeHost,
  createPeer: CreatePeer = (configuration) => new RTCPeerConnection(configuration),
) {
  const connections = new Map<string, Connection>()

  function close(id: string, reason?: string): void {
    const connection = connections.get(id)
    if (!connection) return
    // Taken out first, so events that the closing below sets off find nothing to close, and the
    // host hears of the end once.
    connections.delete(id)
    clearTimeout(connection.disconnectTimer)
    connection.rpc?.shutdown()
    // Told before its channel closes, so a transfer still running learns that the connection is
    // gone.
    connection.receiver?.lose()
    connection.dc?.close()
    connection.pc.close()
    if (reason) host.closed?.(id, reason)
    else host.closed?.(id)
  }

  function create(id: string, iceServers: RTCIceServer[]): Connection {
    // A known id is refused like a fifth connection. The entry is made before the first await, so
    // calls that overlap are counted too.
    if (connections.has(id) || connections.size >= MAX_CONNECTIONS) throw new FilePeerError('FILE_PEER_BUSY')
    const pc = createPeer({ iceServers })
    const connection: Connection = {
      id,
      pc,
      dc: null,
      rpc: null,
      receiver: null,
      sendStats: () => null,
      disconnectTimer: undefined,
    }
    connections.set(id, connection)
    pc.onconnectionstatechange = () => {
      // A late event of an old connection must not close a newer one under the same id.
      if (connections.get(id) !== connection) return
      const { connectionState } = pc
      if (connectionState === 'disconnected') {
        // The first timer stays. Going from disconnected to connecting and back does not start the
        // 15 seconds again; reaching connected clears them.
        connection.disconnectTimer ??= setTimeout(() => {
          if (connections.get(id) === connection) close(id, 'disconnect-timeout')
        }, DISCONNECT_GRACE_MS)
        return
      }
      if (connectionState === 'connecting' || connectionState === 'new') return
      clearTimeout(connection.disconnectTimer)
      connection.disconnectTimer = undefined
      // What is left here is failed or closed, and the state itself becomes the reason.
      if (connectionState !== 'connected') close(id, connectionState)
    }
    return connection
  }

  /** With all candidates that were found in time: none is sent on its own. */
  async function describe({ pc }: Connection, description: RTCSessionDescriptionInit): Promise<string> {
    await pc.setLocalDescription(description)
    if (pc.iceGatheringState !== 'complete')
      await new Promise<void>((resolve) => {
        // After four seconds the description goes out with the candidates found so far, so one
        // slow server cannot hold it up.
        const timer = setTimeout(resolve, GATHERING_MS)
        pc.onicegatheringstatechange = () => {
          if (pc.iceGatheringState !== 'complete') return
          clearTimeout(timer)
          resolve()
        }
      })
    // Read again after the wait, since the browser adds candidates to localDescription and not to
    // the `description` passed in.
    const sdp = pc.localDescription?.sdp
    // The connection may have been closed while candidates were gathered.
    if (!sdp || pc.signalingState === 'closed') throw new FilePeerError('FILE_PEER_CLOSED')
    return sdp
  }

  // Runs a step of a connection and closes it when the step fails, so a half-made one does not
  // keep its place in the map. The error still reaches the caller.
  async function orClose<Result>(id: string, work: () => Promise<Result>): Promise<Result> {
    try {
      return await work()
    } catch (error) {
      close(id)
      throw error
    }
  }

  function attachRpc(connection: Connection, channel: RTCDataChannel): void {
    const { id } = connection
    const violated = () => {
      if (connections.get(id) === connection) close(id)
    }
    // Left out when the host has no `invoke`; RpcChannel then treats an incoming request as a
    // violation.
    const serve = host.invoke && ((text: string, body?: Uint8Array) => host.invoke?.(id, text, body) as Promise<string>)
    connection.rpc = new RpcChannel({ channel, violated, ...(serve && { serve }) })
  }

  function serveFiles(connection: Connection, channel: RTCDataChannel): void {
    const { id } = connection
    const isCurrent = () => connections.get(id) === connection
    channel.binaryType = 'arraybuffer'
    // Marks the place as taken, so `accept` closes a second file channel.
    connection.dc = channel
    const read = async (ticket: string, offset: number) => {
      // Without a reader on the host, a request for a file rejects instead of calling nothing.
      if (!host.read) throw new FilePeerError('FILE_PEER_UNAVAILABLE')
      return host.read(id, ticket, offset)
    }
    const readBatch =
      host.readBatch &&
      ((ticket: string, offset: number, maxBytes: number) =>
        host.readBatch?.(id, ticket, offset, maxBytes) as Promise<string>)
    const violated = () => {
      if (isCurrent()) close(id)
    }
    const options = { channel, read, isCurrent, violated, ...(readBatch && { readBatch }) }
    // The label that the offering side chose decides the protocol. Only streams put real numbers
    // behind `sendStats`, which otherwise gives null.
    if (channel.label === STREAMS) connection.sendStats = serveStreams(options)
    else serveRequests(options)
  }

  function find(id: string): Connection {
    const connection = connections.get(id)
    if (!connection) throw new FilePeerError('FILE_PEER_CLOSED')
    return connection
  }

  return {
    async offer(id: string, iceServers: RTCIceServer[], streaming = false): Promise<string> {
      const connection = create(id, iceServers)
      return orClose(id, async () => {
        // Channels must exist before createOffer, or the offer would have no section for data.
        const channel = connection.pc.createDataChannel(streaming ? STREAMS : REQUESTS, { ordered: true })
        channel.binaryType = 'arraybuffer'
        connection.dc = channel
        // Without streaming there is no channel for calls, and `invoke` rejects as unavailable.
        if (streaming) attachRpc(connection, connection.pc.createDataChannel(RPC, { ordered: true }))
        return describe(connection, await connection.pc.createOffer())
      })
    },

    async accept(id: string, iceServers: RTCIceServer[], sdp: string): Promise<string> {
      const connection = create(id, iceServers)
      return orClose(id, async () => {
        // Set before the remote description, so no channel can open unheard. The first of each
        // kind is taken and all others are closed.
        connection.pc.ondatachannel = ({ channel }) => {
          const { label } = channel
          if (label === RPC && !connection.rpc) attachRpc(connection, channel)
          else if ((label === REQUESTS || label === STREAMS) && !connection.dc) serveFiles(connection, channel)
          else channel.close()
        }
        await connection.pc.setRemoteDescription({ type: 'offer', sdp })
        return describe(connection, await connection.pc.createAnswer())
      })
    },

    /** Done when the channels are open. */
    async answer(id: string, sdp: string): Promise<void> {
      const { pc, dc, rpc } = find(id)
      await pc.setRemoteDescription({ type: 'answer', sdp })
      // A connection without `rpc` gives undefined here, which Promise.all accepts as done.
      await Promise.all([dc, rpc?.channel].map((channel) => channel && opened(channel)))
    },

    /** The whole file of a ticket; resolves to the number of bytes that came. */
    async receive(id: string, ticket: string, size: number, write: Write): Promise<number> {
      const connection = find(id)
      const { dc } = connection
      if (dc?.readyState !== 'open') throw new FilePeerError('FILE_PEER_CLOSED')
      // One file at a time: the channel has room for a single receiver.
      if (connection.receiver) throw new FilePeerError('FILE_PEER_BUSY')
      const receiver = new FileReceiver({ channel: dc, ticket, size, write })
      connection.receiver = receiver
      // A failed transfer ends the whole connection. `close` runs before the receiver is cleared,
      // so it can still tell it of the loss.
      return orClose(id, () => receiver.done).finally(() => {
        connection.receiver = null
      })
    },

    async invoke(id: string, text: string, timeoutMs?: unknown, base64?: string): Promise<string> {
      // Looked up without `find`, so an unknown connection and one without this channel reject
      // with the same code.
      const rpc = connections.get(id)?.rpc
      if (!rpc) throw new FilePeerError('FILE_PEER_UNAVAILABLE')
      return rpc.requestWithBase64(text, timeoutMs, base64)
    },

    async stats(id: string): Promise<string> {
      const { pc, dc, receiver, sendStats } = find(id)
      return describeTransport({ peer: pc, channel: dc, receive: receiver?.stats ?? null, send: sendStats() })
    },

    close,
    dispose() {
      for (const id of [...connections.keys()]) close(id)
    },
  }
}

function opened(channel: RTCDataChannel): Promise<void> {
  return new Promise((resolve, reject) => {
    const settle = (code?: string) => {
      // `timer` is declared further down, so `settle` may not run before that line; this is why
      // the state is checked last.
      clearTimeout(timer)
      if (code) reject(new FilePeerError(code))
      else resolve()
    }
    const timer = setTimeout(() => settle('FILE_PEER_TIMEOUT'), OPENING_MS)
    channel.addEventListener('open', () => settle())
    channel.addEventListener('close', () => settle('FILE_PEER_CLOSED'))
    // The channel may have opened or closed before the listeners were added, and then no event
    // would come. Further calls of `settle` change nothing, as a promise settles once.
    if (channel.readyState === 'open') settle()
    else if (channel.readyState !== 'connecting') settle('FILE_PEER_CLOSED')
  })
}
