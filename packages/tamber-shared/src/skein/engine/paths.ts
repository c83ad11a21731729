import type { ConnectionPath } from './engine-types.ts'
import { TOKEN_BYTES } from './frames.ts'

const RETRY_MS = 1_000
const LATER_MS = 10_000
const QUICK_TRIES = 10
const MAX_PATHS = 16

/** A way for datagrams to the other device. */
export interface Path extends ConnectionPath {
  /** Two with the same key are one way. */
  key: string
  maxBytes: number
  send(datagram: Uint8Array): void
}
interface KnownPath {
  path: Path
  /** The other device has answered on it; the relay needs no such proof, since it names whom it passes on. */
  isProven: boolean
  token: Uint8Array
  tries: number
  askAt: number
}

/** The ways to the other device: a direct one is better than the relay, one that answers better than one that doesn't. */
export class Paths {
  current: Path
  private readonly known = new Map<string, KnownPath>()
  private readonly randomBytes: (length: number) => Uint8Array

  constructor(first: Path, randomBytes: (length: number) => Uint8Array) {
    this.randomBytes = randomBytes
    this.current = first
    this.add(first, 0, true)
  }

  add(path: Path, now: number, isProven = path.kind === 'relay'): void {
    if (this.known.has(path.key) || this.known.size >= MAX_PATHS) return
    this.known.set(path.key, { path, ...this.unproven(now), isProven })
  }
  remove(key: string): boolean {
    this.known.delete(key)
    return this.current.key === key && this.choose()
  }

  /** Where the other device must be asked whether it is there, now. */
  takeQuestions(now: number): { path: Path; token: Uint8Array }[] {
    const due = [...this.known.values()].filter(({ isProven, askAt }) => !isProven && askAt <= now)
    for (const known of due) known.askAt = now + (++known.tries < QUICK_TRIES ? RETRY_MS : LATER_MS)
    return due
  }
  get deadline(): number {
    const open = [...this.known.values()].filter(({ isProven }) => !isProven)
    return Math.min(Number.POSITIVE_INFINITY, ...open.map(({ askAt }) => askAt))
  }

  /** An answer to one of the questions, on whatever way it came. True when another way is the present one now. */
  prove(token: Uint8Array): boolean {
    for (const known of this.known.values())
      if (!known.isProven && known.token.every((byte, at) => byte === token[at])) known.isProven = true
    return this.current.kind === 'relay' && this.choose()
  }
  /** A direct way fell silent: it has to prove itself again, and another one takes its place. */
  doubt(now: number): boolean {
    const known = this.known.get(this.current.key)
    if (!known || this.current.kind === 'relay') return false
    this.known.set(this.current.key, { ...known, ...this.unproven(now) })
    return this.choose()
  }

  private unproven(now: number): Omit<KnownPath, 'path'> {
    return { isProven: false, token: this.randomBytes(TOKEN_BYTES), tries: 0, askAt: now }
  }
  private choose(): boolean {
    const proven = [...this.known.values()].filter(({ isProven }) => isProven).map(({ path }) => path)
    const best = proven.find(({ kind }) => kind !== 'relay') ?? proven[0] ?? this.current
    const isOther = best !== this.current
    this.current = best
    return isOther
  }
}
