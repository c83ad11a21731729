import { type Clock, sleep, systemClock } from '@/lib/clock'
import { asRecord, readFitting, readName, readNumber, readText } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import type { KeptRequest } from '../../kept-request'
import { CLOUD_SWITCH_POLL_MS, CLOUD_SWITCH_TIMEOUT_MS, type SwitchTarget } from './home-switch'

/** A companion that the user has sent to another computer, until it is known how that ended. */
export interface CompanionMove {
  readonly id: string
  readonly botId: string
  readonly name: string
  readonly from: SwitchTarget
  readonly to: SwitchTarget
  /** Its conversation at the old home, if the phone knows that. */
  readonly conversationId: string | null
  readonly sentAt: number
  /** After that nobody works on the request any more. */
  readonly limitMs: number
  /** It lives there now, but the phone has not seen it there: what the user wrote still lies with its old home. */
  readonly isArriving?: true
}
/** Where it lives after a request without an answer; null when that can't be found out now. */
export type FoundHome =
  { kind: 'moved' } | { kind: 'stayed' } | { kind: 'elsewhere'; homeDeviceId: string | null } | null
export type Moved<Answer> = { answer: Answer } | { home: FoundHome }
/** Undefined for a companion that the cloud doesn't know. */
export type ReadHome = (botId: string) => Promise<string | null | undefined>

interface SendMove<Answer> {
  /** Calls `onSent` right before the request goes out: what fails before has moved nobody. */
  send(onSent: () => void): Promise<Answer>
  /** The answer says that the companion lives at its new home. */
  hasMoved(answer: Answer): boolean
  /** What was refused has moved nobody either. */
  isRefusal?(error: unknown): boolean
  readHome: ReadHome
  /** The answer is lost: from now on the phone looks for itself. */
  onLost?(): void
}

/**
 * Each move is on the disk before it goes out and stays there until it is known where the companion lives; one that
 * worked, until the companion has been seen there.
 */
export class CompanionMoves {
  private readonly kept: KeptRequest<readonly CompanionMove[]>
  private readonly clock: Clock
  private readonly inOrder = createSerialQueue()
  /** Those that somebody in this run of the app waits for. */
  private readonly inHand = new Set<string>()

  constructor(kept: KeptRequest<readonly CompanionMove[]>, clock: Clock = systemClock) {
    this.kept = kept
    this.clock = clock
  }

  async carryOut<Answer>(move: CompanionMove, request: SendMove<Answer>): Promise<Moved<Answer>> {
    let wasSent = false
    this.inHand.add(move.id)
    try {
      await this.change((moves) => [...moves, move])
      const answer = await request.send(() => {
        wasSent = true
      })
      await this.end(move, request.hasMoved(answer))
      return { answer }
    } catch (error) {
      if (!wasSent || request.isRefusal?.(error)) {
        await this.forget(move)
        throw error
      }
      request.onLost?.()
      const home = await this.findHome(move, request.readHome)
      if (home) await this.end(move, home.kind === 'moved')
      return { home }
    } finally {
      this.inHand.delete(move.id)
    }
  }

  /**
   * Moves of which nobody knows the end: the app was closed, or the network was gone for too long. `follow` gets those
   * whose companion is expected at its new home.
   */
  async settle(
    readHome: ReadHome,
    tell: (move: CompanionMove, home: NonNullable<FoundHome>) => void,
    follow: (move: CompanionMove) => void,
  ): Promise<void> {
    const left = ((await this.kept.read()) ?? []).filter(({ id }) => !this.inHand.has(id))
    await Promise.all(
      left.map(async (move) => {
        this.inHand.add(move.id)
        try {
          const home = await this.findHome(move, readHome)
          if (!home) return
          await this.end(move, home.kind === 'moved')
          if (home.kind === 'moved') follow(move)
          if (!move.isArriving) tell(move, home)
        } finally {
          this.inHand.delete(move.id)
        }
      }),
    )
  }

  /** The companion has been seen at its new home, and what the user wrote is there as well. */
  hasArrived = ({ botId, to }: Pick<CompanionMove, 'botId' | 'to'>): Promise<void> =>
    this.change((moves) =>
      moves.filter((move) => !move.isArriving || move.botId !== botId || move.to.deviceId !== to.deviceId),
    ).catch(() => undefined)

  private end = (move: CompanionMove, hasMoved: boolean): Promise<void> =>
    hasMoved
      ? this.change((moves) => moves.map((one) => (one.id === move.id ? { ...one, isArriving: true } : one))).catch(
          () => undefined,
        )
      : this.forget(move)

  private forget = (move: CompanionMove): Promise<void> =>
    this.change((moves) => moves.filter(({ id }) => id !== move.id)).catch(() => undefined)

  private change(next: (moves: readonly CompanionMove[]) => readonly CompanionMove[]): Promise<void> {
    return this.inOrder(async () => {
      const moves = next((await this.kept.read()) ?? [])
      await (moves.length > 0 ? this.kept.keep(moves) : this.kept.forget())
    })
  }

  /** A companion that is still at its old home may yet be on its way: only after a while it has stayed. */
  private async findHome(move: CompanionMove, readHome: ReadHome): Promise<FoundHome> {
    const { botId, from, to, sentAt, limitMs } = move
    const end = this.clock.now() + CLOUD_SWITCH_TIMEOUT_MS
    const lastChance = Math.min(end, sentAt + limitMs)
    for (;;) {
      const home = await readHome(botId).catch(() => undefined)
      const now = this.clock.now()
      if (home === to.deviceId) return { kind: 'moved' }
      if (home !== undefined && (home ?? '') !== from.deviceId) return { kind: 'elsewhere', homeDeviceId: home }
      if (home !== undefined && now >= lastChance) return { kind: 'stayed' }
      if (now >= end) return null
      await sleep(CLOUD_SWITCH_POLL_MS, this.clock)
    }
  }
}

export const readMoves = (value: unknown): readonly CompanionMove[] => readFitting(value, readMove)

function readMove(value: unknown): CompanionMove | null {
  const record = asRecord(value)
  const [id, botId] = [readName(record?.id), readName(record?.botId)]
  const [from, to] = [readTarget(record?.from), readTarget(record?.to)]
  const [sentAt, limitMs] = [readNumber(record?.sentAt), readNumber(record?.limitMs)]
  if (!id || !botId || !from || !to || sentAt === null || limitMs === null) return null
  const [name, conversationId] = [readText(record?.name) ?? '', readText(record?.conversationId)]
  const arriving = record?.isArriving === true && { isArriving: true as const }
  return { id, botId, name, from, to, conversationId, sentAt, limitMs, ...arriving }
}
function readTarget(value: unknown): SwitchTarget | null {
  const record = asRecord(value)
  const deviceId = readText(record?.deviceId)
  return deviceId === null ? null : { deviceId, name: readText(record?.name) ?? '' }
}
