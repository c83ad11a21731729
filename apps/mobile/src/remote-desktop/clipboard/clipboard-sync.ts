/*
 * Keeps two clipboards in step by comparing versions first and digests second. A caller runs
 * `tick` again and again; the first one only records a baseline, later ones read a side whose
 * version has moved and write it to the other. `settle` then records both versions and digests in
 * the shared baseline object, which is how the next round knows what is new. Versions are compared
 * again after reads and before writes, so a copy made meanwhile throws `CLIPBOARD_CHANGED` and
 * leaves the baseline as it was. A viewing that has ended stops the round with
 * `DESKTOP_LEASE_EXPIRED`.
 */
import {
  CLIPBOARD_CHUNK_CHARS,
  CLIPBOARD_FORMATS,
  CLIPBOARD_MAX_CHARS,
  parseClipboardContent,
} from 'tamber-shared/remote-desktop/clipboard-content'
import { CodedError } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { sha256 } from '@/platform/device/crypto'
import type { DesktopRequester } from '../viewing/viewer-session'
import { clipboardSyncErrorCode } from './clipboard-failures'

/** When the two clipboards were last known to be in step. An unset digest equals nothing. */
export interface ClipboardBaseline {
  /**
   * Empty until the first look; `tick` goes by this to choose between taking a baseline and
   * comparing.
   */
  local: string
  remote: string
  /**
   * Missing when the content was empty, refused or part of a conflict.
   */
  localDigest?: string
  remoteDigest?: string
}
export const newBaseline = (): ClipboardBaseline => ({ local: '', remote: '' })

export interface ClipboardSyncDeps {
  lease: string
  /** The viewing may still sync. */
  current: () => boolean
  /** Short contents travel in one request. */
  inline: boolean
  request: DesktopRequester
  localVersion: () => Promise<string>
  readLocal: () => Promise<string>
  /** Gives the new version. */
  writeLocal: (content: string, version: string) => Promise<string>
  trace?: (stage: SyncStage, code?: string) => void
}
export type SyncStage =
  | 'phone-to-computer-complete'
  | 'computer-to-phone-complete'
  | 'unchanged-content'
  | 'content-skipped'
  | 'content-empty'

interface Copied {
  content: string
  digest: string
}
/** One side in one round. */
interface Side {
  /**
   * The version differs from the baseline, or there is none yet. Only then is the side read, and
   * it ends with either `copied` or `code`; an unchanged side has null in both.
   */
  isNew: boolean
  copied: Copied | null
  code: string | null
}

/**
 * These speak of the content and not of the way to it: the same content would fail again, so the
 * round settles instead of throwing.
 */
const SKIPPABLE = new Set(['CLIPBOARD_EMPTY', 'CLIPBOARD_UNSUPPORTED', 'CLIPBOARD_TOO_LONG'])
const unsupported = () => new CodedError('CLIPBOARD_UNSUPPORTED')
const changed = () => new CodedError('CLIPBOARD_CHANGED')

/** The same for the same content, in whatever order it is written. */
export function clipboardDigest(text: string): string {
  const content = parseClipboardContent(text)
  // Walking the fixed list of formats gives one order, with null for a format that is absent.
  const ordered = JSON.stringify(CLIPBOARD_FORMATS.map((format) => content[format] ?? null))
  const bytes = sha256(new TextEncoder().encode(ordered))
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
}

/** Lets the phone's and the computer's clipboard follow each other. Neither ever loses what was copied on both at once. */
export class ClipboardSync {
  private readonly deps: ClipboardSyncDeps
  private readonly baseline: ClipboardBaseline
  private pending = false

  constructor(deps: ClipboardSyncDeps, baseline: ClipboardBaseline = newBaseline()) {
    this.deps = deps
    this.baseline = baseline
  }

  /** Compares once, and carries over what is new on one side. */
  async tick(): Promise<void> {
    // A tick that comes while another is at work does nothing, so two rounds of one object never
    // mix.
    if (this.pending) return
    this.pending = true
    try {
      const local = await this.checked(this.deps.localVersion())
      const remote = await this.remoteVersion()
      if (this.baseline.local === '') await this.takeBaseline(local, remote)
      else await this.compare(local, remote)
    } finally {
      this.pending = false
    }
  }

  /** Carries nothing: what was copied before belongs to where it was copied. */
  private async takeBaseline(local: string, remote: string): Promise<void> {
    const ours = await this.readSide(true, () => this.readLocal(local))
    const theirs = await this.readSide(true, () => this.readRemote(remote))
    // A read that ended in a code may have stopped before its own comparison of versions, so it is
    // made up for here.
    if (theirs.code && (await this.remoteVersion()) !== remote) throw changed()
    await this.requireLocal(local)
    this.settle(local, remote, ours.copied?.digest, theirs.copied?.digest)
  }

  private async compare(local: string, remote: string): Promise<void> {
    const { baseline } = this
    const before = { ...baseline }
    const isLocalNew = local !== baseline.local
    const isRemoteNew = remote !== baseline.remote
    if (!isLocalNew && !isRemoteNew) return
    const ours = await this.readSide(isLocalNew, () => this.readLocal(local))
    const theirs = await this.readSide(isRemoteNew, () => this.readRemote(remote))
    await this.requireLocal(local)
    if (theirs.code && (await this.remoteVersion()) !== remote) throw changed()
    const isEmpty = [ours.code, theirs.code].includes('CLIPBOARD_EMPTY')
    try {
      // One unsupported or overlong side stops the whole round, even if the other could be
      // carried.
      const odd = [ours.code, theirs.code].find((code) => code && code !== 'CLIPBOARD_EMPTY')
      if (odd) throw new CodedError(odd)
      await this.carry(local, remote, ours, theirs, isEmpty)
    } catch (error) {
      const code = clipboardSyncErrorCode(error)
      if (!SKIPPABLE.has(code)) throw error
      this.check()
      // An unchanged side keeps its old digest; a skipped one loses it, so whatever comes next
      // counts as different.
      const digest = (side: Side, old: string | undefined) => (side.isNew ? side.copied?.digest : old)
      if (isEmpty) this.settle(local, remote)
      else this.settle(local, remote, digest(ours, before.localDigest), digest(theirs, before.remoteDigest))
      this.deps.trace?.(code === 'CLIPBOARD_EMPTY' ? 'content-empty' : 'content-skipped', code)
      if (isLocalNew && isRemoteNew && !isEmpty && code !== 'CLIPBOARD_EMPTY') this.conflict(local, remote)
    }
  }

  private async carry(local: string, remote: string, ours: Side, theirs: Side, isEmpty: boolean): Promise<void> {
    const { localDigest, remoteDigest } = this.baseline
    const ourDigest = ours.isNew ? ours.copied?.digest : localDigest
    const theirDigest = theirs.isNew ? theirs.copied?.digest : remoteDigest
    // The same text copied on both sides needs no writing. Two missing digests are not the same.
    const isSame = ourDigest !== undefined && ourDigest === theirDigest
    // Copying again what a side already held carries nothing, unless the other side is empty: with
    // "a" on both, the computer emptied and "a" copied once more on the phone, the digest equals
    // the old one but the text still goes over.
    const differs = ({ copied }: Side, old: string | undefined) =>
      copied !== null && !isSame && (isEmpty || copied.digest !== old)
    const fromPhone = differs(ours, localDigest) ? ours.copied : null
    const fromComputer = differs(theirs, remoteDigest) ? theirs.copied : null
    if (fromPhone && fromComputer) this.conflict(local, remote)
    else if (fromPhone) {
      const written = await this.writeRemote(fromPhone.content, local, remote)
      // Read back, so the baseline has the digest of what the computer really holds under the new
      // version.
      const { digest } = await this.readRemote(written)
      this.settle(local, written, fromPhone.digest, digest)
      this.deps.trace?.('phone-to-computer-complete')
    } else if (fromComputer) {
      const written = await this.checked(this.deps.writeLocal(fromComputer.content, local))
      const { digest } = await this.readLocal(written)
      this.settle(written, remote, digest, fromComputer.digest)
      this.deps.trace?.('computer-to-phone-complete')
    } else {
      if (isEmpty) this.settle(local, remote)
      else this.settle(local, remote, ourDigest, theirDigest)
      this.deps.trace?.('unchanged-content')
    }
  }

  private async readSide(isNew: boolean, read: () => Promise<Copied>): Promise<Side> {
    if (!isNew) return { isNew, copied: null, code: null }
    try {
      return { isNew, copied: await read(), code: null }
    } catch (error) {
      const code = clipboardSyncErrorCode(error)
      // Other failures leave the baseline alone, and the next tick sees the same side as new.
      if (!SKIPPABLE.has(code)) throw error
      return { isNew, copied: null, code }
    }
  }

  private async readLocal(version: string): Promise<Copied> {
    const content = await this.checked(this.deps.readLocal())
    const digest = clipboardDigest(content)
    await this.requireLocal(version)
    return { content, digest }
  }

  private async readRemote(version: string): Promise<Copied> {
    const { inline } = this.deps
    const { length, data, id } = await this.ask({ action: 'copy', version, ...(inline && { inline: true }) })
    const size = requireLength(length)
    let content = ''
    if (inline && typeof data === 'string') {
      if (data.length > CLIPBOARD_CHUNK_CHARS || data.length !== size) throw unsupported()
      content = data
    } else {
      const transfer = requireId(id)
      try {
        // Each piece is at least one character and at most what is left, so the loop ends exactly
        // at `size`: 70,011 characters in answers of 65,536 take a second piece of 4,475.
        while (content.length < size) {
          const piece = (await this.ask({ action: 'read', id: transfer, offset: content.length })).data
          content += requirePiece(piece, size - content.length)
        }
      } finally {
        this.cancel(transfer)
      }
    }
    const digest = clipboardDigest(content)
    if ((await this.remoteVersion()) !== version) throw changed()
    return { content, digest }
  }

  /** The phone's version is compared right before the computer takes the content over. */
  private async writeRemote(content: string, local: string, remote: string): Promise<string> {
    this.check()
    if (this.deps.inline && content.length <= CLIPBOARD_CHUNK_CHARS) {
      await this.requireLocal(local)
      return requireVersion((await this.ask({ action: 'paste', version: remote, data: content })).version)
    }
    const id = requireId((await this.ask({ action: 'begin', version: remote, length: content.length })).id)
    try {
      for (let offset = 0; offset < content.length; offset += CLIPBOARD_CHUNK_CHARS)
        await this.ask({ action: 'write', id, offset, data: content.slice(offset, offset + CLIPBOARD_CHUNK_CHARS) })
      // Sending the pieces took time; this is the last moment at which a new copy on the phone can
      // stop the commit.
      await this.requireLocal(local)
      return requireVersion((await this.ask({ action: 'commit', id })).version)
    } finally {
      this.cancel(id)
    }
  }

  private async remoteVersion(): Promise<string> {
    const { lease, request } = this.deps
    return requireVersion(asRecord(await this.checked(request({ op: 'clipboardVersion', lease })))?.version)
  }
  private async requireLocal(version: string): Promise<void> {
    if ((await this.checked(this.deps.localVersion())) !== version) throw changed()
  }

  private async ask(wish: object): Promise<Record<string, unknown>> {
    this.check()
    const { lease, request } = this.deps
    const answer = await request({ op: 'clipboardContent', lease, sync: true, ...wish } as never)
    // An answer that comes after the viewing has ended is not used. One that is no record becomes
    // empty, and the `require` functions refuse its missing fields.
    this.check()
    return asRecord(answer) ?? {}
  }
  private cancel(id: string): void {
    const { lease, request } = this.deps
    // Goes out without `check`, so a transfer is given up even when the viewing has ended.
    void request({ op: 'clipboardContent', lease, sync: true, action: 'cancel', id }).catch(() => undefined)
  }

  private conflict(local: string, remote: string): never {
    // Settled before the throw, so the next tick does not report the same conflict again and both
    // texts stay.
    this.settle(local, remote)
    throw new CodedError('CLIPBOARD_CONFLICT')
  }
  private settle(local: string, remote: string, localDigest?: string, remoteDigest?: string): void {
    // Omitted digests are written as undefined and so erase the old ones.
    Object.assign(this.baseline, { local, remote, localDigest, remoteDigest })
  }
  private check(): void {
    if (!this.deps.current()) throw new CodedError('DESKTOP_LEASE_EXPIRED')
  }
  private async checked<Result>(work: Promise<Result>): Promise<Result> {
    const result = await work
    this.check()
    return result
  }
}

export function requireLength(length: unknown): number {
  const isLength = Number.isSafeInteger(length) && Number(length) >= 1 && Number(length) <= CLIPBOARD_MAX_CHARS
  if (!isLength) throw new CodedError('CLIPBOARD_TOO_LONG')
  return length as number
}
export function requireId(id: unknown): string {
  if (typeof id !== 'string' || id === '') throw unsupported()
  return id
}
export function requirePiece(piece: unknown, room: number): string {
  const isPiece = typeof piece === 'string' && piece.length > 0 && piece.length <= Math.min(room, CLIPBOARD_CHUNK_CHARS)
  if (!isPiece) throw unsupported()
  return piece
}
function requireVersion(version: unknown): string {
  // Kept as text, since 128 digits are more than a number can hold exactly.
  if (typeof version !== 'string' || !/^\d{1,128}$/.test(version)) throw unsupported()
  return version
}
