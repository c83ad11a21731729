/*
 * Holds the state machine behind the invitation sheet: a link is read into a preview, the preview
 * is accepted, and the joined group waits to be fetched once. Reading and accepting both go
 * through run, which allows one request at a time and publishes each step through say. The owner
 * calls show before anything else, since nothing runs while the model is hidden or the account is
 * no longer current. After a join, onClose is called first and takeJoined hands over the group
 * afterwards.
 */
import type { ChatInvitePreview } from 'tamber-shared/chat-records'
import { parseChatInviteLink } from '@/invitations/chat-invite'
import { parseChatInvitationShareId, parseChatInvitationToken } from '@/invitations/invitation-links'
import { abortAfter } from '@/lib/abort'
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { errorCode, errorMessage } from '@/lib/coded-error'
import { readMoment } from '@/lib/read-record'
import { createStore } from '@/lib/store'
import { randomUuid } from '@/platform/device/crypto'
import type { ChatAccount } from '../client/chat-account'

export type ChatInviteError = 'format' | 'invalid' | 'forbidden' | 'auth' | 'network' | 'expired' | 'uncertain'
export interface ChatInviteStatus {
  phase: 'input' | 'reading' | 'preview' | 'joining' | 'error'
  error?: ChatInviteError
  preview?: ChatInvitePreview
}

export interface ChatInviteOptions {
  account: Pick<ChatAccount, 'enabled' | 'current'> & {
    client: Pick<ChatAccount['client'], 'previewInvite' | 'acceptInvite'>
  }
  resolveShare(shareId: string, signal: AbortSignal): Promise<string>
  /** Tells which link is being handled; nothing when the user starts over. */
  onTarget(link: string | undefined): void
  /** The sheet can go: the group is open to the user, or they turned away. */
  onClose(): void
  clock?: Clock
}

const READ_MS = 15_000
const ACCEPT_MS = 30_000
/** Timers reach no further. */
const MAX_TIMER_MS = 2_147_483_647

/**
 * A code missing from this table counts as 'network', which for an acceptance turns into
 * 'uncertain'.
 */
const KINDS: readonly (readonly [kind: ChatInviteError, codes: readonly string[]])[] = [
  ['format', ['INVALID_INVITATION_LINK']],
  ['invalid', ['INVITATION_NOT_FOUND', 'INVITATION_UNAVAILABLE', 'INVALID_INPUT']],
  ['forbidden', ['FORBIDDEN', 'ROLE_REQUIRED', 'OWNER_REQUIRED', 'ACTOR_NOT_OWNED', 'IDENTITY_DOMAIN_MISMATCH']],
  ['auth', ['AUTH_REQUIRED', 'OWNER_CHANGED', 'INVALID_TOKEN', 'TOKEN_EXPIRED']],
]
function kindOf(error: unknown): ChatInviteError {
  const code = errorCode(error) ?? errorMessage(error)
  return KINDS.find(([, codes]) => codes.includes(code))?.[0] ?? 'network'
}
const canonical = (token: string) => `zephyn://chat-invite/${token}`

/** One invitation on its way from a link to a group. What may have been accepted is never accepted twice. */
export class ChatInviteModel {
  readonly status = createStore<ChatInviteStatus>({ phase: 'input' })
  readonly input = createStore('')
  private readonly options: ChatInviteOptions
  private readonly clock: Clock
  /**
   * A link, or the raw text that the user typed if it could not be parsed. A share link is
   * replaced by the canonical link once its token is known.
   */
  private target = ''
  /**
   * Serves as lock and as identity: a run whose object is no longer here has been given up, and
   * its answer is dropped.
   */
  private request: { controller: AbortController; isAccepting: boolean } | null = null
  /** The acceptance under way or without an answer: the same one is sent again. */
  private accepting: { token: string; operationId: string } | null = null
  private joinedId: string | null = null
  private expiry: Timer | null = null
  private isShown = false

  constructor(options: ChatInviteOptions) {
    this.options = options
    this.clock = options.clock ?? systemClock
  }

  /** The sheet comes up, for this link or the one that it was about before. */
  show(link: string | undefined): void {
    this.isShown = true
    this.joinedId = null
    this.accepting = null
    if (link) this.target = link
    if (!this.target) this.input.set('')
    this.say({ phase: 'input' })
    if (this.target) void this.run(false)
  }
  /**
   * Aborts an acceptance too, unlike close and edit, which refuse to act while one is running.
   */
  hide(keepsTarget: boolean): void {
    this.isShown = false
    this.void()
    if (!keepsTarget) this.target = ''
  }
  /** The group that has been joined, once. */
  takeJoined(): string | null {
    const id = this.joinedId
    this.joinedId = null
    return id
  }

  setInput(text: string): void {
    if (!this.request?.isAccepting) this.input.set(text)
  }
  read(): void {
    const text = this.input.get().trim()
    if (!text || this.request || !this.isLive()) return
    // Text that doesn't parse is kept as it is, so that run can report it as a format error.
    this.target = parseChatInviteLink(text) ?? text
    this.accepting = null
    void this.run(false)
  }
  /**
   * After 'uncertain' the acceptance itself is repeated; after other errors the invitation is read
   * afresh.
   */
  retry = (): void => void this.run(this.status.get().error === 'uncertain')
  accept = (): void => void this.run(true)
  /** Back to the field. */
  edit(): void {
    if (this.request?.isAccepting || !this.isLive()) return
    this.void()
    this.target = ''
    this.accepting = null
    this.options.onTarget(undefined)
    this.say({ phase: 'input' })
  }
  close(): void {
    if (this.request?.isAccepting) return
    this.void()
    // Whoever closes the sheet turns away, so no group may be left for takeJoined.
    this.joinedId = null
    this.options.onClose()
  }

  private isLive = () => this.isShown && this.options.account.current()

  /**
   * Aborting alone is not enough, as an answer may already be on its way. With the request
   * cleared, isCurrent turns false for the old run and a new one can start.
   */
  private void(): void {
    this.request?.controller.abort()
    this.request = null
    this.clock.clearTimeout(this.expiry)
  }

  private say(status: ChatInviteStatus): void {
    // Each status drops the timer of the one before. Otherwise an old preview could run out in the
    // middle of joining and replace that status with 'expired'.
    this.clock.clearTimeout(this.expiry)
    this.status.set(status)
    const { phase, preview } = status
    const until = preview?.joined ? null : readMoment(preview?.expiresAt ?? undefined)
    if (phase !== 'preview' || until === null) return
    const left = Math.max(0, until - this.clock.now())
    // An expiry more than about 24.8 days ahead gets no timer; run still checks the time when the
    // user accepts.
    if (left <= MAX_TIMER_MS)
      this.expiry = this.clock.setTimeout(() => this.say({ phase: 'error', error: 'expired' }), left)
  }

  private hasExpired({ expiresAt }: ChatInvitePreview): boolean {
    const until = readMoment(expiresAt ?? undefined)
    return until !== null && until <= this.clock.now()
  }

  private finish(groupId: string): void {
    // Set before onClose, because the sheet asks for the group once it has closed.
    this.joinedId = groupId
    this.options.onClose()
  }

  /**
   * Reads the target or, with isAccepting, accepts the invitation in the preview. Everything up to
   * the first await happens at once, so the lock is set before a second tap can come through.
   */
  private async run(isAccepting: boolean): Promise<void> {
    if (this.request || !this.isLive()) return
    const { account, resolveShare, onTarget } = this.options
    const { preview, error } = this.status.get()
    // A failed acceptance keeps its preview in the status, because the retry takes it from there
    // and would be refused without it.
    const fail = (kind: ChatInviteError) =>
      this.say({ phase: 'error', error: kind, ...(isAccepting && preview && { preview }) })
    if (!account.enabled) return fail('auth')
    let token = parseChatInvitationToken(this.target)
    const shareId = parseChatInvitationShareId(this.target)
    if (!token && !shareId) return fail('format')
    if (!isAccepting) onTarget(token ? canonical(token) : this.target)
    // A member needs no acceptance, so the group is opened without a request, whatever the expiry
    // says.
    if (isAccepting && preview?.joined) return this.finish(preview.groupId)
    // After an uncertain answer the expiry doesn't count: the first attempt may have gone through
    // in time, and only repeating it can tell.
    const mayAccept = preview && (error === 'uncertain' || !this.hasExpired(preview))
    if (isAccepting && !mayAccept) return fail('expired')

    const controller = new AbortController()
    const mine = { controller, isAccepting }
    this.request = mine
    const limit = abortAfter(isAccepting ? ACCEPT_MS : READ_MS, controller.signal, this.clock)
    const isCurrent = () => this.request === mine && this.isLive()
    this.say({ phase: isAccepting ? 'joining' : 'reading', ...(isAccepting && preview && { preview }) })
    /** A service that never answers ends the wait as well. */
    const inTime = <Result>(work: Promise<Result>): Promise<Result> =>
      Promise.race([
        work,
        new Promise<never>((_resolve, reject) =>
          limit.signal.addEventListener('abort', () => reject(limit.signal.reason), { once: true }),
        ),
      ])
    try {
      if (!token) {
        token = await inTime(resolveShare(shareId ?? '', limit.signal))
        if (!isCurrent()) return
        this.target = canonical(token)
        onTarget(this.target)
      }
      if (isAccepting) {
        // The operation id is kept as long as the token is the same. If the first answer was lost,
        // the service gets the same id again rather than a second acceptance.
        const operation = this.accepting?.token === token ? this.accepting : { token, operationId: randomUuid() }
        this.accepting = operation
        const { groupId } = await inTime(account.client.acceptInvite(token, operation.operationId, limit.signal))
        if (isCurrent()) this.finish(groupId)
        return
      }
      const found = await inTime(account.client.previewInvite(token, limit.signal))
      if (!isCurrent()) return
      if (found.joined || !this.hasExpired(found)) this.say({ phase: 'preview', preview: found })
      else fail('expired')
    } catch (failure) {
      if (!isCurrent()) return
      const kind = limit.signal.aborted ? 'network' : kindOf(failure)
      // If an acceptance gets no answer within 30 seconds, it may still have taken effect, so it
      // becomes 'uncertain'. A refusal such as FORBIDDEN is a clear answer and keeps its own kind.
      fail(isAccepting && kind === 'network' ? 'uncertain' : kind)
    } finally {
      limit.done()
      // After hide and show a newer request may stand here, and this older run must not unlock it.
      if (this.request === mine) this.request = null
    }
  }
}
