/*
 * Runs the real chat service and the app's chat client in one process for tests. Phones share a
 * service, a manual clock and two maps that serve as their disk, so a phone started after another
 * was killed finds what that one had written. Requests pass through a fate that can lose or refuse
 * them, and writes through a counter that can end the app at a chosen one. Time moves only through
 * `pass` and `until`, which also let waiting promises run.
 */
import type { ChatMessage } from 'tamber-shared/chat-records'
import { getMobileAuthOwner, setMobileAuthOwner } from '@/auth/auth-owner'
import { CodedError } from '@/lib/coded-error'
import { ManualClock } from '@/lib/manual-clock'
import { createDurableOutbox, type OutboxStore } from '@/sessions/outbox/records/durable-outbox'
import { createChatService } from '../../../../../packages/sandbox/src/cloud/chat/chat-service.ts'
import type { ObjectStore } from '../../../../../packages/sandbox/src/cloud/files/object-store.ts'
import type { Identity } from '../../../../../packages/sandbox/src/cloud/sign-in/identity.ts'
import { Refusal } from '../../../../../packages/sandbox/src/server/reply.ts'
import { type RequestContext, Router } from '../../../../../packages/sandbox/src/server/router.ts'
import { openState } from '../../../../../packages/sandbox/src/state.ts'
import { createChatServerClient } from '../client/chat-client'
import type { ChatRequest } from '../client/chat-service'
import type { ChatFeedOptions } from '../feed/chat-feed'
import { createChatHistory } from '../history/chat-history'
import type { ChatHistoryFiles } from '../history/history-files'
import { createConversationListState } from '../list/conversation-list-state'
import { createChatOutboxDelivery } from '../outbox/chat-delivery'
import { enqueueChatMessage } from '../outbox/chat-records'
import { ChatRoster } from '../roster/chat-roster'
import { ChatGroup } from '../server-group/chat-group'

/** What becomes of a request on its way: nothing, lost before it arrives, answered into the void, or refused. */
export type RequestFate = 'fine' | 'lost' | 'unanswered' | 429 | 500 | 403
export type ChatWorld = ReturnType<typeof createChatWorld>
export type ChatPhone = ReturnType<ChatWorld['startPhone']>

/**
 * Carries a code, a status and details, so client code meets a refusal or a network failure as an
 * error it can tell apart. Status 0 stands for no answer at all.
 */
class ServiceError extends CodedError {
  readonly status: number
  readonly details: unknown
  constructor(code: string, status: number, details?: unknown) {
    super(code)
    this.status = status
    this.details = details
  }
}
/**
 * Work of a dead phone waits on this forever. A killed app gets neither a result nor an error, and
 * a rejection would set off error handling that a real one could not run.
 */
const never = new Promise<never>(() => undefined)
const ADA = 'ada'

/** The sandbox's chat service and the app's own client, without a network between them, and time in the test's hand. */
export function createChatWorld() {
  const clock = new ManualClock()
  const state = openState(':memory:')
  const accountOf = (id: string) => ({ id, displayName: id, avatarUrl: null })
  const identity = {
    clock,
    // Nobody who could be notified.
    accounts: { membership: accountOf, people: () => [] },
    // The person's name itself is the credential: a request carries it bare, the feed's token has
    // `Bearer ` before it, and both lead to the same account.
    caller: ({ headers }: RequestContext) => ({ account: accountOf(String(headers.authorization)) }),
    authenticate: (authorization: string) => ({ account: accountOf(authorization.replace('Bearer ', '')) }),
  } as unknown as Identity
  const objects = { find: () => null } as unknown as ObjectStore
  const service = createChatService(state, identity, objects, () => ({ url: 'https://objects.example/x' }))
  const router = new Router()
  router.add(service.routes)
  const requests: string[] = []
  let fateOf: (path: string, method: string) => RequestFate = () => 'fine'

  /** One request of somebody, answered as over the wire. */
  function ask(person: string, path: string, method = 'GET', body: object = {}, actorId?: string): unknown {
    const url = new URL(`http://localhost/v1${path}`)
    const route = router.find(method, url.pathname)
    if (!route) throw new ServiceError('NOT_FOUND', 404)
    const headers = { authorization: person, ...(actorId && { 'x-chat-actor': actorId }) }
    // Body and answer are cloned, so client and service cannot change each other's objects, and a
    // value that could not be copied fails here.
    const context = { method, url, origin: url.origin, params: route.params, headers, body: structuredClone(body) }
    try {
      // The handler's result is cloned without an await, so routes have to answer synchronously.
      // An answer of nothing becomes an empty object.
      return structuredClone(route.handler(context as unknown as RequestContext)) ?? {}
    } catch (error) {
      // Only the service's own refusals become client errors; another exception is a failure of
      // the test and goes through unchanged.
      if (!(error instanceof Refusal)) throw error
      throw new ServiceError(error.code, error.status, error.details)
    }
  }

  // The owner must be set before a phone starts, since `startPhone` reads the account key from it.
  setMobileAuthOwner(ADA)
  // These maps live outside the phones. That is what lets a test kill one and see what the next
  // recovers.
  const rows = new Map<string, string>()
  const historyFiles = new Map<string, string>()

  /** One run of the app. With a `death` it ends at that write to the disk, just before or just after it. */
  function startPhone(death: { atWrite: number; after: boolean } | null = null) {
    const { accountKey } = getMobileAuthOwner()
    let isAlive = true
    let writes = 0
    const living = async <Result>(work: () => Result): Promise<Result> => (isAlive ? work() : never)
    const write = async (change: () => void): Promise<void> => {
      if (!isAlive) return never
      // Outbox and history writes share one count, removals included. With `atWrite: 2` the first
      // write stands; the second is made only if `after` is true. Either way the phone dies there
      // and the caller never hears of it.
      writes += 1
      const dies = death?.atWrite === writes
      if (!dies || death?.after) change()
      if (dies) kill()
      await (isAlive ? undefined : never)
    }
    const store: OutboxStore = {
      getAllKeys: () => living(() => [...rows.keys()]),
      getItem: (key) => living(() => rows.get(key) ?? null),
      setItem: (key, value) => write(() => void rows.set(key, value)),
      removeItem: (key) => write(() => void rows.delete(key)),
    }
    const files: ChatHistoryFiles = (roomId) => ({
      read: (file) => living(() => historyFiles.get(`${roomId}.${file}`) ?? null),
      write: (file, text) => write(() => void historyFiles.set(`${roomId}.${file}`, text)),
      remove: (file) => write(() => void historyFiles.delete(`${roomId}.${file}`)),
      removeAll: () =>
        write(() => {
          for (const name of [...historyFiles.keys()]) if (name.startsWith(roomId)) historyFiles.delete(name)
        }),
    })
    const request: ChatRequest = async (path, method = 'GET', body, actorId) => {
      // The wait keeps an answer from arriving in the same breath as the call. A phone that dies
      // in it sends nothing, and the request is not listed either.
      await Promise.resolve()
      if (!isAlive) return never
      requests.push(`${method} ${path}`)
      const fate = fateOf(path, method)
      // A lost or refused request never reaches the service, so its state stays as it was.
      if (fate === 'lost') throw new ServiceError('NETWORK_ERROR', 0)
      if (typeof fate === 'number') throw new ServiceError(fate === 403 ? 'FORBIDDEN' : 'REFUSED_ON_REQUEST', fate)
      const answer = ask(ADA, path, method, body, actorId)
      await Promise.resolve()
      if (!isAlive) return never
      // Here the service has already done the work, and only the answer is missing. A repeat of
      // the same request must therefore not do it twice.
      if (fate === 'unanswered') throw new ServiceError('NETWORK_ERROR', 0)
      // A change to a conversation makes its stored history stale: a POST to
      // `/conversations/r1/messages` invalidates `r1`, and the flag is set for paths that end in
      // `/read`. Reads with GET change nothing.
      const roomId = method === 'GET' ? undefined : /^\/conversations\/([^/]+)/.exec(path)?.[1]
      if (roomId) history.invalidate(roomId, path.endsWith('/read'))
      return answer
    }
    const current = () => isAlive
    const newGeneration = () => crypto.randomUUID()
    const history = createChatHistory({ api: request, current, newGeneration, files, clock })
    const client = createChatServerClient({ request, history, personalList: createConversationListState() }, clock)
    const outbox = createDurableOutbox(store)
    void outbox.activate(accountKey)
    const watched = new Set<string>()
    const lost: string[] = []
    const delivery = createChatOutboxDelivery({
      ...{ store: outbox, client, current, canRun: current, clock, isShown: (roomId) => watched.has(roomId) },
      accessLost: async (roomId) => void lost.push(roomId),
    })
    // A failed run is swallowed here, as nobody waits for it; tests look at the outbox and the
    // service instead.
    const run = () => void delivery.run().catch(() => undefined)
    // Changes in the outbox start a delivery, so `send` needs no call to `run` after it.
    const stopWatching = outbox.subscribe(run)

    function kill(): void {
      isAlive = false
      stopWatching()
    }
    /** Talks to the service's feed as a socket would, a moment later. */
    const socket: ChatFeedOptions['socket'] = () => {
      const opened: ReturnType<ChatFeedOptions['socket']> = {
        ...{ readyState: 1, onopen: null, onmessage: null, onclose: null, onerror: null },
        // Both directions wait for a microtask, as a network would not call back inside the
        // sender's own call. Once the phone is dead, nothing more arrives on either side.
        send: (text) => void Promise.resolve().then(() => isAlive && end.receive(String(text))),
        close: () => {
          if (opened.readyState !== 1) return
          // The state changes before the service is told, so a close that comes back from there
          // ends at the check above.
          Object.assign(opened, { readyState: 3 })
          end.closed()
          void Promise.resolve().then(() => opened.onclose?.({ code: 1000, reason: '' }))
        },
      }
      const send = (data: string) => void Promise.resolve().then(() => isAlive && opened.onmessage?.({ data }))
      const end = service.feed.connect({ send, refuse: opened.close })
      // Opening is announced later, which gives the caller time to attach its handlers to the
      // returned socket.
      void Promise.resolve().then(() => opened.onopen?.())
      return opened
    }
    const account = {
      ...{ client, request, current, userId: ADA, realm: 'global' as const },
      ...{ endpoint: async () => 'https://chat.example', token: async () => ADA },
    }
    return {
      ...{ client, outbox, delivery, history, run, kill, lost },
      // A getter, because a plain property would keep the value from the moment the phone started.
      get isAlive() {
        return isAlive
      },
      get writes() {
        return writes
      },
      open(roomId: string): ChatGroup {
        // From here on delivery regards this conversation as shown; it stays so for the life of
        // the phone.
        watched.add(roomId)
        return new ChatGroup({
          ...{ account, roomId, outbox, socket, clock, isForeground: current },
          forget: async () => void lost.push(roomId),
        })
      },
      openList: () =>
        new ChatRoster({
          ...{ account, socket, clock, isForeground: current },
          forget: async (roomId) => void lost.push(roomId),
        }),
      // The text defaults to the client id, which makes a message easy to find again in `said`.
      send: (roomId: string, clientId: string, text = clientId) =>
        enqueueChatMessage(outbox, accountKey, roomId, { clientId, text, mentions: { all: false, botIds: [] } }, 0),
    }
  }

  return {
    ...{ clock, requests, ask, startPhone, feed: service.feed, groups: service.steering },
    setFate(next: typeof fateOf): void {
      // The fate is looked up for each request, so a change also applies to phones already
      // running. Direct calls of `ask` do not pass through it.
      fateOf = next
    },
    isOnDisk: (clientId: string) => [...rows.keys()].some((key) => key.endsWith(`/${encodeURIComponent(clientId)}`)),
    storedTexts: () => [...historyFiles.values()],
    addGroup: (name = 'Garden') => service.steering.add({ name, people: [ADA, 'grace'] }).groupId,
    said(roomId: string): string[] {
      // Reads as the other member, past fates and the request list. Pages run from new to old, and
      // the last entry's `seq` leads to the next: 250 messages come as 100, 100 and 50, and the
      // reversal puts the oldest first.
      const texts: string[] = []
      for (let before = ''; ; ) {
        const path = `/conversations/${roomId}/messages?limit=100${before && `&before=${before}`}`
        const page = ask('grace', path) as ChatMessage[]
        texts.push(...page.map(({ content }) => (content[0] as { text: string }).text))
        if (page.length < 100) return texts.reverse()
        before = page.at(-1)?.seq ?? ''
      }
    },
    pass,
    async until(isDone: () => boolean, limitMs = 300_000): Promise<boolean> {
      const end = clock.now() + limitMs
      // Checked every 250 ms of the manual clock; false means that the limit ran out first.
      while (!isDone() && clock.now() < end) await pass(250)
      return isDone()
    },
    end: () => state.close(),
  }

  /** Lets time go by, with room for what is on its way. */
  async function pass(ms: number): Promise<void> {
    // Long spans go in at most about a hundred steps, short ones in steps of 50 ms: 250 gives five
    // of 50, 60,000 gives a hundred of 600, and 120 gives 50, 50 and 20.
    const step = Math.max(50, ms / 100)
    for (let left = ms; left > 0; left -= step) {
      await clock.advance(Math.min(step, left))
      // `setImmediate` comes after the pending microtasks, so answers and socket messages on their
      // way settle before the clock moves on.
      await new Promise((resolve) => void setImmediate(resolve))
    }
  }
}
