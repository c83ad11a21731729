/*
 * Runs one receiving WebRTC connection at a time, with its signalling going out through tell and
 * coming in through receive. An attempt goes from begin, which asks for servers, to offer,
 * acceptAnswer and the exchange of candidates; follow then watches the connection and measure
 * reports on it. Trouble ends in fail, which drops the attempt and may start another after a wait.
 * Work of an old attempt is held off by comparing it with this.attempt, so that field has to
 * change before anything is torn down.
 */
import type { DesktopIceCandidate } from 'tamber-shared/remote-desktop/video-path'
import type { DesktopIceServer } from '../../viewing/ice-servers'
import type { DesktopNetwork } from '../../viewing/network-limits'
import type { ViewerCommand, ViewerNews } from '../viewer-messages'

interface LiveVideoOptions {
  video: HTMLVideoElement
  /** Apart from the picture: a browser that wants a touch before it plays sound must not hold up the picture. */
  sound: HTMLAudioElement
  network: DesktopNetwork
  iceServers: RTCIceServer[]
  tell: (news: ViewerNews) => void
  onPlaying: (isPlaying: boolean) => void
}
interface VideoWishes {
  epoch: string
  trickleIce: boolean
  audio: boolean
}
type MediaCommand = Extract<ViewerCommand, { type: 'iceConfig' | 'answer' | 'fallback' | 'ice' }>

/**
 * All that belongs to one try at a connection. A retry gets a new object and id, so late replies
 * and timers can be told apart from the present ones.
 */
interface Attempt {
  id: string
  connection: RTCPeerConnection | null
  /**
   * Grows as the browser finds candidates; the first `sent` of them have already been passed on.
   */
  local: DesktopIceCandidate[]
  localDone: boolean
  sent: number
  remote: DesktopIceCandidate[]
  /**
   * The other side's `next` from its last reply, given back as `after` in the next request.
   */
  received: number
  remoteDone: boolean
  exchangeId: number
  /**
   * True while a request is out, so that only one is waiting at a time.
   */
  isExchanging: boolean
  timers: number[]
  begunAt: number
  /**
   * 0 until the first connection, then the time of it; a reconnection does not change it.
   */
  connectedAt: number
}

/** Some browsers play sound only after a touch. */
function playWhenAllowed(sound: HTMLAudioElement, track: MediaStreamTrack): void {
  sound.srcObject = new MediaStream([track])
  sound.play().catch(() => {
    // Tries once more at the next lift of a finger or mouse button, then the listener is gone.
    document.addEventListener('pointerup', () => void sound.play().catch(() => undefined), { once: true })
  })
}

/** Asks for live video as long as the viewing lasts; still pictures go on wherever it does not come. */
export class LiveVideo {
  private readonly options: LiveVideoOptions
  private viewing: VideoWishes | null = null
  private attempt: Attempt | null = null
  /**
   * Picks the wait in retryMs. Back to 0 with each start, and after a connection that lasted
   * longer than stableMs.
   */
  private failures = 0
  private retry: number | undefined
  private isPlaying = false

  constructor(options: LiveVideoOptions) {
    this.options = options
  }

  start(wishes: VideoWishes): void {
    // Closes the old connection and cancels a waiting retry, which would otherwise begin a second
    // attempt beside this one.
    this.stop()
    this.viewing = wishes
    this.failures = 0
    this.begin()
  }
  /** With another size or other wishes. */
  restart(audio: boolean): void {
    if (this.viewing) this.start({ ...this.viewing, audio })
  }
  /** The system may have stopped it while the app was away. */
  wake(): void {
    for (const player of [this.options.video, this.options.sound])
      if (player.srcObject) void player.play().catch(() => undefined)
  }
  stop(): void {
    // The retry timer belongs to no attempt, so abandon does not clear it.
    clearTimeout(this.retry)
    this.viewing = null
    this.abandon()
  }

  receive(command: MediaCommand & { attemptId?: string }): void {
    const { attempt } = this
    // Replies meant for an earlier attempt are dropped by their id.
    if (!attempt || command.attemptId !== attempt.id) return
    if (command.type === 'iceConfig') {
      this.report(attempt, attempt.connection ? 'config-late-ignored' : 'config-received', {
        serverCount: command.iceServers.length,
      })
      // Does nothing if the deadline in begin was quicker and the connection exists already.
      void this.offer(attempt, command.iceServers)
    } else if (command.type === 'answer') void this.acceptAnswer(attempt, command.sdp)
    else if (command.type === 'fallback') this.fail(attempt, command.retry, 'host')
    else if ('error' in command) {
      attempt.isExchanging = false
      this.report(attempt, 'exchange-error', { exchangeId: command.exchangeId })
    } else this.acceptCandidates(attempt, command)
  }

  private begin(): void {
    const { viewing } = this
    // Where the browser has no WebRTC, nothing is asked for and no attempt exists.
    if (!viewing || typeof RTCPeerConnection === 'undefined') return
    const { network, iceServers, tell } = this.options
    const attempt: Attempt = {
      ...{
        id: crypto.getRandomValues(new Uint32Array(4)).join('-'),
        connection: null,
        begunAt: performance.now(),
        connectedAt: 0,
      },
      ...{ local: [], localDone: false, sent: 0, remote: [], received: 0, remoteDone: false },
      ...{ exchangeId: 0, isExchanging: false, timers: [] },
    }
    this.attempt = attempt
    tell({ type: 'iceConfig', epoch: viewing.epoch, attemptId: attempt.id })
    this.report(attempt, 'config-requested')
    // If no servers have come by then, the ones the page was opened with are used. If they came in
    // time, offer returns at once.
    this.after(attempt, network.iceConfigMs + network.iceConfigBridgeMs, () => {
      if (!attempt.connection) this.report(attempt, 'config-deadline')
      void this.offer(attempt, iceServers)
    })
  }

  private async offer(attempt: Attempt, iceServers: DesktopIceServer[] | RTCIceServer[]): Promise<void> {
    const { viewing } = this
    // Called both by the reply and by the deadline; the first wins. The connection is stored
    // before the first await, so the second call sees it.
    if (attempt.connection || !viewing) return
    const { network, video, sound, tell } = this.options
    const connection = new RTCPeerConnection({ iceServers: iceServers as RTCIceServer[] })
    attempt.connection = connection
    connection.addTransceiver('video', { direction: 'recvonly' })
    if (viewing.audio) connection.addTransceiver('audio', { direction: 'recvonly' })
    connection.ontrack = ({ track }) => {
      if (track.kind === 'audio') {
        playWhenAllowed(sound, track)
        return
      }
      video.srcObject = new MediaStream([track])
      // Waits for data that can be shown, so the still picture is not hidden behind an empty
      // video.
      video.onloadeddata = () => {
        this.report(attempt, 'first-frame')
        this.setPlaying(true)
      }
      void video.play().catch(() => undefined)
    }
    // Settles when the browser has named its last candidate; awaited only without trickle.
    const gathered = new Promise<void>((resolve) => {
      connection.onicecandidate = ({ candidate }) => {
        // The last one is empty in some browsers and missing in others.
        if (!candidate?.candidate) {
          attempt.localDone = true
          resolve()
        } else {
          const { candidate: text, sdpMid, sdpMLineIndex } = candidate
          attempt.local.push({ candidate: text, sdpMid, sdpMLineIndex })
        }
      }
    })
    connection.onconnectionstatechange = () => this.follow(attempt)
    try {
      await connection.setLocalDescription(await connection.createOffer())
      // Without trickle the candidates have to travel inside the offer, so it waits for them, but
      // no longer than legacyGatherMs.
      if (!viewing.trickleIce)
        await Promise.race([gathered, new Promise((resolve) => setTimeout(resolve, network.legacyGatherMs))])
    } catch {
      this.fail(attempt, true, 'setup')
      return
    }
    // The viewing may have stopped or restarted during the awaits; an offer from the old attempt
    // must not go out.
    if (this.attempt !== attempt) return
    this.report(attempt, 'offer-sent', { trickleEnabled: viewing.trickleIce })
    // Read from the connection, not from createOffer, because this text includes the candidates
    // gathered meanwhile.
    tell({ type: 'offer', epoch: viewing.epoch, attemptId: attempt.id, sdp: connection.localDescription?.sdp ?? '' })
    this.after(attempt, network.answerMs, () => {
      if (!connection.remoteDescription) this.fail(attempt, true, 'answer-timeout')
    })
  }

  private async acceptAnswer(attempt: Attempt, sdp: string): Promise<void> {
    const { connection } = attempt
    const { network } = this.options
    try {
      await connection?.setRemoteDescription({ type: 'answer', sdp })
    } catch {
      this.fail(attempt, true, 'answer')
      return
    }
    if (this.attempt !== attempt) return
    this.report(attempt, 'answer-applied')
    // Counts from the answer and looks only at whether a connection was ever made; later losses
    // are handled by follow.
    this.after(attempt, network.connectMs, () => {
      if (attempt.connectedAt === 0) this.fail(attempt, true, 'connect-timeout')
    })
    // The end is one fixed moment handed from round to round, so polling cannot go on for ever.
    if (this.viewing?.trickleIce) this.exchange(attempt, performance.now() + network.exchangeMs)
  }

  /** Both sides name their addresses bit by bit, until both have named them all. */
  private exchange(attempt: Attempt, until: number): void {
    const { viewing } = this
    const { network, tell } = this.options
    // Everything found here must also have been handed over, not merely found.
    const isDone = attempt.remoteDone && attempt.localDone && attempt.sent >= attempt.local.length
    if (!viewing || this.attempt !== attempt || isDone || performance.now() > until) return
    if (!attempt.isExchanging) {
      // With 5 found, 2 sent and a batch size of 2, the third and fourth go and sent becomes 4. An
      // empty batch is sent too, since the request also asks for the other side's candidates.
      const candidates = attempt.local.slice(attempt.sent, attempt.sent + network.batchSize)
      attempt.sent += candidates.length
      attempt.isExchanging = true
      attempt.exchangeId += 1
      const { exchangeId, received } = attempt
      const { epoch } = viewing
      tell({ type: 'ice', epoch, attemptId: attempt.id, exchangeId, after: received, candidates })
    }
    // Comes round even while a reply is awaited; such a round sends nothing and only looks again.
    this.after(attempt, network.pollMs, () => this.exchange(attempt, until))
  }

  private acceptCandidates(
    attempt: Attempt,
    reply: { next: number; complete: boolean; candidates: DesktopIceCandidate[] },
  ) {
    attempt.isExchanging = false
    attempt.received = reply.next
    attempt.remoteDone = reply.complete
    // A candidate that the browser refuses is skipped, and the others still count.
    for (const candidate of reply.candidates) void attempt.connection?.addIceCandidate(candidate).catch(() => undefined)
  }

  private follow(attempt: Attempt): void {
    if (this.attempt !== attempt || !attempt.connection) return
    const { network, video } = this.options
    const state = attempt.connection.connectionState
    if (state === 'connected') {
      // Only on the first connection: measure keeps its own loop going through gaps, and a second
      // loop would report twice.
      if (attempt.connectedAt === 0) this.after(attempt, 1_000, () => void this.measure(attempt, 0))
      attempt.connectedAt ||= performance.now()
      // Back after a gap: the picture moves again.
      if (video.readyState >= video.HAVE_CURRENT_DATA) this.setPlaying(true)
    } else if (state === 'disconnected') {
      // A picture that stands still because nothing arrives must not pass for the present one.
      this.setPlaying(false)
      // A short gap may heal by itself, so the state is looked at again before giving up.
      this.after(attempt, network.disconnectedMs, () => {
        if (attempt.connection?.connectionState !== 'connected') this.fail(attempt, true, 'disconnected')
      })
    } else if (state === 'failed' || state === 'closed') this.fail(attempt, true, 'transport')
  }

  private async measure(attempt: Attempt, before: number): Promise<void> {
    const { viewing } = this
    const { connection } = attempt
    if (this.attempt !== attempt || !viewing || !connection) return
    if (connection.connectionState !== 'connected') {
      // Keeps the old byte count and waits for the connection to return.
      this.after(attempt, 1_000, () => void this.measure(attempt, before))
      return
    }
    let [bytes, latencyMs]: [number, number | null] = [0, null]
    let kinds: { localKind?: string; remoteKind?: string } = {}
    const stats = await connection.getStats()
    stats.forEach((entry) => {
      // Sound and picture have an entry each, so the bytes are added up.
      if (entry.type === 'inbound-rtp') bytes += entry.bytesReceived ?? 0
      if (entry.type === 'candidate-pair' && entry.nominated) {
        // The browser gives seconds: 0.045 becomes 45 ms.
        if (typeof entry.currentRoundTripTime === 'number') latencyMs = entry.currentRoundTripTime * 1000
        const kindOf = (id: string) => stats.get(id)?.candidateType ?? 'unknown'
        kinds = { localKind: kindOf(entry.localCandidateId), remoteKind: kindOf(entry.remoteCandidateId) }
      }
    })
    // `before` is 0 in the first round, so the chosen pair is reported then and not once bytes
    // have been counted.
    if (before === 0) this.report(attempt, 'selected-pair', kinds)
    // One relayed end is enough to call the whole path 'relay'.
    const transport = Object.values(kinds).includes('relay') ? 'relay' : 'direct'
    const { epoch } = viewing
    this.options.tell({
      type: 'networkStats',
      epoch,
      transport,
      bytesPerSecond: Math.max(0, bytes - before),
      latencyMs,
    })
    // This total is the next round's `before`: 500,000 and then 740,000 a second later give
    // 240,000 bytes per second.
    this.after(attempt, 1_000, () => void this.measure(attempt, bytes))
  }

  private fail(attempt: Attempt, mayRetry: boolean, reason: string): void {
    // Several timers and the connection state can report the same trouble; only the first gets
    // past here, since abandon clears this.attempt.
    if (this.attempt !== attempt) return
    this.report(attempt, 'failed', { reason })
    const { stableMs, retryMs } = this.options.network
    if (attempt.connectedAt > 0 && performance.now() - attempt.connectedAt > stableMs) this.failures = 0
    this.abandon()
    // Later failures keep the last wait: with three entries, failures 0, 1 and 2 take them in
    // turn, and all after that take the third.
    const waitMs = retryMs[Math.min(this.failures, retryMs.length - 1)]
    this.failures += 1
    // Without a retry the stills go on until start or restart is called.
    if (mayRetry) this.retry = window.setTimeout(() => this.begin(), waitMs)
  }
  private abandon(): void {
    const { attempt } = this
    // Emptied before the rest, so that whatever closing and stopping set off finds no current
    // attempt.
    this.attempt = null
    for (const timer of attempt?.timers ?? []) clearTimeout(timer)
    attempt?.connection?.close()
    this.options.video.srcObject = null
    this.options.sound.srcObject = null
    this.setPlaying(false)
  }
  private report(attempt: Attempt, stage: string, more: object = {}): void {
    const elapsedMs = Math.round(performance.now() - attempt.begunAt)
    const report = { stage, attemptId: attempt.id, elapsedMs, ...more }
    if (this.viewing) this.options.tell({ type: 'rtcDiagnostics', epoch: this.viewing.epoch, report })
  }
  private after(attempt: Attempt, ms: number, work: () => void): void {
    // The check at firing time covers timers added to an attempt after it was abandoned, which the
    // clearing in abandon has missed.
    attempt.timers.push(window.setTimeout(() => this.attempt === attempt && work(), ms))
  }
  private setPlaying(isPlaying: boolean): void {
    // Only changes are passed on, so stopping a video that was not playing makes no news.
    if (isPlaying === this.isPlaying) return
    this.isPlaying = isPlaying
    this.options.onPlaying(isPlaying)
  }
}
