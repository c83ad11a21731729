/*
 * Keeps the talk with one companion in a store that a screen can watch. The constructor shows what
 * memory has and starts reading the kept copy; `reload` waits for that, finds the room and joins
 * the newest page to what is held, while `loadOlder` adds the pages before it. Both store their
 * result through `hold`, which also caches it. After each wait, `requests`, `isEnded` and the
 * account decide whether an answer still counts. `follow` has to be active for the room to notice
 * that its talk was forgotten.
 */
import type { BotGroupAttachment } from 'tamber-shared/bot-groups/chat-data'
import type { ChatMessage } from 'tamber-shared/chat-records'
import { digestOf } from 'tamber-shared/digest'
import type { ChatAccount } from '@/chat/client/chat-account'
import { chatAccessLost } from '@/chat/client/chat-checks'
import { CodedError } from '@/lib/coded-error'
import { Generation } from '@/lib/owner-guard'
import { reuseJsonSnapshot } from '@/lib/reuse-json'
import { createStore } from '@/lib/store'
import {
  type CloudConversationState,
  cacheCloudConversation,
  forgetCloudConversation,
  peekCloudConversation,
  readCloudConversation,
  subscribeCloudConversationInvalidation,
} from './conversation-cache'

type Page = Awaited<ReturnType<ChatAccount['client']['history']>>
export interface CompanionRoomOptions {
  account: Pick<ChatAccount, 'client' | 'current' | 'enabled' | 'owner'>
  actorId: string
  /** What the room is called if it has to be made. */
  name: () => string
}

/** Of that length a page may have more before it. */
const FULL_PAGE = 100

const emptyConversation = (
  identity: string,
  status: CloudConversationState['status'] = 'loading',
): CloudConversationState => ({
  ...{ identity, roomId: null, messages: [], before: null, status, loadingOlder: false },
})

/** The newest page with what is held of the talk before it, as long as the two meet. */
export function withNewestPage(held: CloudConversationState, roomId: string, page: Page): CloudConversationState {
  const { historyRevision, messages, messageUpdates } = page
  // A page that names no revision is taken to belong to the same history; a differing one means
  // that nothing held may be carried over.
  const isSameHistory = held.roomId === roomId && (!historyRevision || historyRevision === held.historyRevision)
  const paged = new Set(messages.map(({ id }) => id))
  // A page of fewer than 100 is taken to leave no gap; a full one must share an id with what is
  // held. Held day 1 to 130 and a page of night 51 to 150 do not meet: joining them would hide
  // night 1 to 50 for good.
  const meets = messages.length < FULL_PAGE || held.messages.some(({ id }) => paged.has(id))
  // Held messages outside the page take their changed form from here, so a change further back
  // than one page still shows.
  const updates = new Map(messageUpdates.map((message) => [message.id, message]))
  const carried: ChatMessage[] =
    isSameHistory && meets
      ? held.messages.filter(({ id }) => !paged.has(id)).map((message) => updates.get(message.id) ?? message)
      : []
  // Reading on must start before the oldest message held. With 130 held back to the beginning and
  // 3 new ones, `before` stays null; the page's own value would fetch again what is already here.
  return {
    ...{ identity: held.identity, roomId, messages: [...messages, ...carried], historyRevision },
    ...{ before: carried.length > 0 ? held.before : page.before, status: 'ready', loadingOlder: false },
  }
}

/** The room of the chat service in which the user talks with one companion. */
export class CompanionRoom {
  readonly state
  private readonly options: CompanionRoomOptions
  private readonly identity: string
  private readonly requests = new Generation()
  private readonly kept: Promise<void>
  private isLoadingOlder = false
  private isEnded = false

  constructor(options: CompanionRoomOptions) {
    this.options = options
    // Set before the state, because both ways of building the first state read it.
    this.identity = `${options.account.owner}:${options.actorId}`
    const known = peekCloudConversation(options.actorId)
    this.state = createStore<CloudConversationState>(known ? this.asShown(known) : emptyConversation(this.identity))
    // Started after the state exists, since showKept compares against it.
    this.kept = this.showKept()
  }

  /** Until the returned function is called, the talk is given up here as soon as somebody forgets it. */
  follow(): () => void {
    // Following again after a stop makes the room usable once more.
    this.isEnded = false
    const stop = subscribeCloudConversationInvalidation((actorId) => {
      if (actorId !== this.options.actorId) return
      // Ends requests under way first, or a late answer would bring the forgotten talk back.
      this.requests.next()
      this.state.set(emptyConversation(this.identity, 'error'))
    })
    return () => {
      stop()
      this.isEnded = true
      this.leave()
    }
  }

  /** What is still on its way no longer counts. */
  leave = (): void => void this.requests.next()

  reload = async (): Promise<void> => {
    const { account, actorId, name } = this.options
    if (!account.enabled || !actorId) return
    // Taken before the first wait, so of two reloads begun in quick succession only the later goes
    // on.
    const run = this.requests.next()
    const isCurrent = () => run.isCurrent() && this.isCurrent()
    // Read from the disk later, it would take the place of what the service says.
    await this.kept
    if (!isCurrent()) return
    // Read after the wait, so a room id from the kept copy spares the question for the room.
    const held = this.state.get()
    try {
      const roomId = held.roomId ?? (await account.client.companionRoom(actorId, name(), digestOf))
      if (!isCurrent()) return
      const shownIds = held.messages.map(({ id }) => id)
      const page = await account.client.history(roomId, undefined, shownIds)
      // Older messages may have come meanwhile.
      if (isCurrent()) this.hold(withNewestPage(this.state.get(), roomId, page))
    } catch (error) {
      if (!isCurrent()) return
      // The state is not set here: forgetting calls the listener from `follow`, which empties it.
      // Any other failure leaves a 'ready' talk on show.
      if (chatAccessLost(error)) await forgetCloudConversation(actorId)
      else if (held.status !== 'ready') this.state.set(emptyConversation(this.identity, 'error'))
    }
  }

  loadOlder = async (): Promise<void> => {
    const { account, actorId } = this.options
    const { roomId, before, historyRevision } = this.state.get()
    // A null `before` means the beginning has been reached.
    if (!roomId || !before || this.isLoadingOlder) return
    // Kept apart from `loadingOlder` in the state, which a finished reload resets to false while
    // this request may still be running.
    this.isLoadingOlder = true
    this.state.set((state) => ({ ...state, loadingOlder: true }))
    // Captured, not advanced: reading older messages must not cancel a reload under way, though a
    // reload begun later does cancel this.
    const run = this.requests.capture()
    const isCurrent = () => run.isCurrent() && this.isCurrent() && this.state.get().roomId === roomId
    try {
      const page = await account.client.history(roomId, before)
      if (!isCurrent()) return
      // The history was made anew, so this page does not fit the messages held. The talk is
      // forgotten and read again from its newest page.
      if (page.historyRevision && page.historyRevision !== historyRevision) {
        await forgetCloudConversation(actorId)
        // Only the room itself is asked here: forgetting has made `run` stale through the
        // listener.
        if (!this.isCurrent()) return
        // Replaces the 'error' that the listener has just set, so the new start shows as loading.
        this.state.set(emptyConversation(this.identity))
        void this.reload()
        return
      }
      // Read again, because a reload begun earlier may have put in its page during the wait.
      const held = this.state.get()
      const known = new Set(held.messages.map(({ id }) => id))
      const older = page.messages.filter(({ id }) => !known.has(id))
      this.hold({ ...held, messages: [...held.messages, ...older], before: page.before, loadingOlder: false })
    } catch (error) {
      // Other failures stay silent; `before` is unchanged, so the next call asks for the same
      // page.
      if (isCurrent() && chatAccessLost(error)) await forgetCloudConversation(actorId)
    } finally {
      this.isLoadingOlder = false
      // Returns the same object when there is nothing to reset, and leaves a talk alone that was
      // emptied meanwhile, since its room id no longer fits.
      this.state.set((state) =>
        state.roomId === roomId && state.loadingOlder ? { ...state, loadingOlder: false } : state,
      )
    }
  }

  media = async (mediaId: string, signal?: AbortSignal): Promise<BotGroupAttachment> => {
    const { roomId } = this.state.get()
    if (!roomId || !this.isCurrent()) throw new CodedError('OWNER_CHANGED')
    const found = await this.options.account.client.media(roomId, mediaId, signal)
    // Asked again after the wait, so an attachment is not handed out once the account has changed
    // or the room was given up.
    if (!this.isCurrent()) throw new CodedError('OWNER_CHANGED')
    return found
  }

  private isCurrent = () => !this.isEnded && this.options.account.current()

  private hold(next: CloudConversationState): void {
    const state = reuseJsonSnapshot(this.state.get(), next)
    this.state.set(state)
    // Not awaited: the talk is already on show and does not wait for the disk.
    void cacheCloudConversation(this.options.actorId, state)
  }

  private async showKept(): Promise<void> {
    const start = this.state.get()
    const kept = await readCloudConversation(this.options.actorId)
    // Compared by reference: any state set during the read is newer than the kept copy and wins.
    if (kept && this.state.get() === start && this.isCurrent()) this.state.set(this.asShown(kept))
  }

  /** What is kept belongs to the account that is signed in; sign-ins are counted anew with each start of the app. */
  private asShown = (kept: CloudConversationState): CloudConversationState => ({
    ...{ ...kept, identity: this.identity, status: 'ready', loadingOlder: false },
  })
}
