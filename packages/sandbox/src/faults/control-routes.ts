/*
 * Lets a test runner change and inspect a running sandbox over HTTP. The table maps a method and
 * path to a handler, which checks some fields of the request and passes the work to the services
 * given in the options. What a handler returns is the answer, and a refusal is thrown. The
 * handlers keep nothing between requests: people, computers, faults and tokens live in those
 * services. Before the table is handed out, each handler is wrapped in a check that the request
 * comes from this machine and not from a page of another site.
 */
import { sleep } from 'tamber-shared/clock'
import { isLoopbackUrl } from 'tamber-shared/secure-url'
import type { ChatService } from '../cloud/chat/chat-service.ts'
import type { GroupMessage, NewGroup } from '../cloud/chat/group-steering.ts'
import type { ObjectStore } from '../cloud/files/object-store.ts'
import type { createLogService } from '../cloud/log-service.ts'
import { shareTask } from '../cloud/sharing/share-task.ts'
import type { SharedTasks } from '../cloud/sharing/shared-tasks.ts'
import type { AccountDeletions } from '../cloud/sign-in/account-deletion.ts'
import type { Identity } from '../cloud/sign-in/identity.ts'
import type { Behaviour } from '../cloud/sign-in/seeds.ts'
import type { SignIn } from '../cloud/sign-in/sign-in.ts'
import type { Computers } from '../computers.ts'
import type { Relay } from '../relay/relay.ts'
import { invalidParams, notFound, Refusal } from '../server/reply.ts'
import { type Handler, optionalText, type RequestContext, type Routes, textField } from '../server/router.ts'
import type { UpdateOffer, UpdateServer } from '../updates/update-server.ts'
import type { VoiceTrouble } from '../voice/recognition.ts'
import type { createVoiceService } from '../voice/voice-service.ts'
import type { FrameFault, FrameFaults } from './frame-faults.ts'
import type { HttpFault, HttpFaults } from './http-faults.ts'

/**
 * The services must be the very ones the running sandbox uses, since a route steers by calling
 * their methods. With copies, a test would change something that nobody else sees.
 */
export interface ControlOptions {
  identity: Identity
  signIn: SignIn
  deletions: AccountDeletions
  relay: Relay
  sharedTasks: SharedTasks
  objects: ObjectStore
  /** Starts the update server when it is first needed. */
  updateServer: () => Promise<UpdateServer>
  /**
   * Looking an upload up by its code is all that the routes need from this service.
   */
  logService: Pick<ReturnType<typeof createLogService>, 'find'>
  computers: Computers
  chat: Pick<ChatService, 'steering' | 'feed'>
  /**
   * Holds the frame faults that tests add and also carries out the silence of the relay, so two
   * groups of routes share it.
   */
  frameFaults: FrameFaults
  httpFaults: HttpFaults
  voice: Pick<ReturnType<typeof createVoiceService>, 'setTrouble' | 'report'>
  /** Nobody reaches the relay for so long. */
  takeRelayAway: (ms: number) => void
  /**
   * Clearing the faults calls this without asking whether the relay is away, so it has to bear
   * being called while the relay is there.
   */
  bringRelayBack: () => void
}

/** The hands of a test: everything here is for whoever runs the sandbox, never for the app. */
export function controlRoutes(options: ControlOptions): Routes {
  const { identity, signIn, deletions, relay, sharedTasks, computers, frameFaults, httpFaults } = options
  // These are the parts that the identity itself holds, not copies. Expiring tokens or refusing
  // refreshes here therefore reaches whoever else works with the same identity.
  const { accounts, tokens, sessions, outbox } = identity

  // The text in the path is tried as an id first and then as something to find a person by, so a
  // test can name somebody by id or by e-mail address. Where both fail, the handler stops before
  // it has changed anything.
  const personOf = ({ params }: RequestContext) => {
    const person = accounts.person(params.id ?? '') ?? accounts.findPerson(params.id ?? '')
    if (!person) throw notFound('This person is not known')
    return person
  }
  const number = (request: RequestContext, name: string, fallback?: number) => {
    // The fallback steps in for a missing field and for null, but not for 0: with a fallback of
    // 1000, a sent 0 stays 0 and a sent null becomes 1000. Without a fallback, null is refused
    // below.
    const value = request.body[name] ?? fallback
    // Text such as "5" is refused, not converted. The check for finite numbers also keeps NaN out,
    // which would slip through the comparison with 0.
    if (typeof value !== 'number' || !Number.isFinite(value) || value < 0)
      throw invalidParams(`"${name}" must be a number from 0`)
    return value
  }
  // Sharing and presence need the account as well as the device, while a test names only the
  // device. The list of computers supplies the account, and an unknown device ends the request
  // here.
  const computerAccount = (deviceId: string) => {
    const computer = computers.list().find((candidate) => candidate.deviceId === deviceId)
    if (!computer) throw notFound('This computer is not known')
    return computer.accountId
  }

  const routes: Routes = {
    // People
    'POST /__sandbox/people': ({ body }) => {
      const email = optionalText(body, 'email')
      const behaviour = optionalText(body, 'behaviour') as Behaviour | undefined
      // An e-mail address or behaviour that was not sent is left out of the object altogether, not
      // passed as undefined. Without a list of organisations, the person joins none.
      const person = accounts.addPerson({
        name: textField(body, 'name'),
        ...(email && { email }),
        ...(behaviour && { behaviour }),
        organisations: Array.isArray(body.organisations) ? body.organisations.map(String) : [],
      })
      const names = Array.isArray(body.computers) ? body.computers.map(String) : []
      // The person has to exist first, because the computers are added to the account with the
      // person's id. Two names give two computers in the order sent; no names give an empty list,
      // so the field is there in either case.
      return { ...person, computers: names.map((name) => computers.add({ accountId: person.id, name })) }
    },
    'POST /__sandbox/people/:id/finish-deletion': (request) => deletions.finish(personOf(request).id),
    'GET /__sandbox/messages': ({ url }) => ({ messages: outbox.list(url.searchParams.get('to') ?? undefined) }),
    'POST /__sandbox/pushes': ({ body }) => ({ pushes: outbox.takePushes(textField(body, 'token')) }),
    'POST /__sandbox/social-credentials': ({ body }) => {
      const email = optionalText(body, 'email')
      const person = email ? accounts.findPerson(email) : null
      // An address that nobody has is an error and does not quietly make a newcomer. Only a
      // request without an address gets a credential for somebody new.
      if (email && !person) throw notFound('This person is not known')
      const vouched = person ? { personId: person.id } : { newcomer: 'New Person' }
      return { credential: signIn.socialCredentials.issue({ provider: textField(body, 'provider'), vouched }) }
    },

    'POST /__sandbox/shared-tasks': ({ body }) => {
      const deviceId = textField(body, 'deviceId')
      const title = textField(body, 'title', 128)
      // A session id that was sent wins, and the title is then not searched for. The title is
      // needed even so, since it goes along with the shared task.
      const sessionId = optionalText(body, 'sessionId') ?? computers.findTask(deviceId, title)
      if (!sessionId) throw notFound('This computer has no task with this title')
      return shareTask(sharedTasks, { accountId: computerAccount(deviceId), deviceId }, { sessionId, title })
    },

    'POST /__sandbox/updates': async ({ body }) => {
      // The update server starts with the first offer, so a sandbox that never offers updates runs
      // none. `offer` is called detached from its server and so can't rely on `this`.
      const { origin, certificate, offer } = await options.updateServer()
      offer(body as UpdateOffer)
      return { origin, certificate }
    },
    'GET /__sandbox/log-uploads/:code': ({ params }) => ({ upload: options.logService.find(params.code ?? '') }),
    'GET /__sandbox/objects': () => ({ objects: options.objects.list() }),
    'POST /__sandbox/objects/lose': async () => {
      // The objects go one after another, and the handler finishes after the last. If one removal
      // fails, the loop ends there and the later objects stay.
      for (const { key } of options.objects.list()) await options.objects.remove(key)
    },

    // Tokens
    'POST /__sandbox/tokens/expire': () => tokens.expireAll(),
    'POST /__sandbox/tokens/lifetime': (request) => tokens.setLifetime(number(request, 'seconds')),
    'POST /__sandbox/tokens/refuse-refresh': ({ body }) => sessions.refuseRefresh(optionalText(body, 'code') ?? null),

    'POST /__sandbox/voice': ({ body }) => options.voice.setTrouble(body as VoiceTrouble),
    'GET /__sandbox/voice': () => options.voice.report(),

    // Groups
    'POST /__sandbox/groups': ({ body }) => options.chat.steering.add(body as unknown as NewGroup),
    'POST /__sandbox/groups/:id/say': ({ params, body }) =>
      options.chat.steering.say({ ...(body as unknown as GroupMessage), groupId: params.id ?? '' }),
    'POST /__sandbox/groups/:id/remove': ({ params, body }) =>
      options.chat.steering.remove(params.id ?? '', textField(body, 'person')),
    'POST /__sandbox/chat/reset-log': ({ body }) => options.chat.steering.resetLog(optionalText(body, 'groupId')),
    'POST /__sandbox/chat/silence': () => options.chat.feed.silence(),

    // Faults
    'POST /__sandbox/faults/frames': ({ body }) => {
      // A missing "do" becomes the text "undefined" here and is refused like any unknown word.
      if (!['drop', 'repeat', 'delay', 'reorder'].includes(String(body.do)))
        throw invalidParams('"do" must be drop, repeat, delay or reorder')
      frameFaults.add(body as unknown as FrameFault)
    },
    'POST /__sandbox/faults/http': ({ body }) => {
      // Called only for its check of the field; the fault itself is taken from the body as it
      // came.
      textField(body, 'path')
      httpFaults.add(body as unknown as HttpFault)
    },
    'POST /__sandbox/faults/clear': () => {
      frameFaults.clear()
      httpFaults.clear()
      // Null lifts the refusal, just as the route for refusing refreshes does when it is sent no
      // code. Trouble with the voice service is not lifted here; it has a route of its own.
      sessions.refuseRefresh(null)
      options.bringRelayBack()
    },

    // Relay
    'POST /__sandbox/relay/close': (request) => {
      const deviceId = optionalText(request.body, 'deviceId')
      const code = number(request, 'code', 1000)
      // Codes outside these are refused before any connection is touched. 3000 and 4999 pass, 2999
      // fails; 1006 fails too, which the WebSocket standard reserves and never lets a peer send.
      if (code !== 1000 && (code < 3000 || code > 4999) && code !== 1001 && code !== 1013)
        throw invalidParams('A socket can be closed with 1000, 1001, 1013 or 3000 to 4999')
      // Without a device id the test fits every connection; with one, only those of that device.
      const fits = ({ deviceId: candidate }: { deviceId: string }) => !deviceId || candidate === deviceId
      return { closed: relay.disconnect(fits, code, optionalText(request.body, 'reason', 120) ?? '') }
    },
    'POST /__sandbox/relay/away': (request) => options.takeRelayAway(number(request, 'ms')),
    'POST /__sandbox/relay/silent': (request) =>
      frameFaults.silence(number(request, 'ms'), optionalText(request.body, 'deviceId')),

    // Computers
    'GET /__sandbox/computers': () => ({ computers: computers.list() }),
    'POST /__sandbox/computers': ({ body }) =>
      computers.add({
        accountId: textField(body, 'accountId'),
        name: textField(body, 'name'),
        running: body.running !== false,
        isShowcase: body.isShowcase === true,
      }),
    'POST /__sandbox/computers/:id/start': ({ params }) => computers.start(params.id ?? ''),
    'POST /__sandbox/computers/:id/stop': ({ params }) => computers.stop(params.id ?? ''),
    'POST /__sandbox/computers/:id/restart': async (request) => {
      const id = request.params.id ?? ''
      await computers.stop(id)
      // The wait runs on the identity's clock and begins once the computer has stopped. Without
      // `downMs` it is 0, and the computer starts again right after.
      await sleep(number(request, 'downMs', 0), identity.clock)
      computers.start(id)
    },
    'GET /__sandbox/computers/:id/direct-paths': ({ params }) => ({ phones: computers.directPaths(params.id ?? '') }),
    'POST /__sandbox/computers/:id/project-name': ({ params, body }) =>
      computers.nameProject(params.id ?? '', textField(body, 'path'), optionalText(body, 'alias') ?? null),
    'POST /__sandbox/computers/:id/quota': (request) => {
      // Null has a meaning of its own here and must be caught first, because `number` treats it as
      // missing and would refuse it. So 40 stays 40, null stays null, and a field left out is an
      // error.
      const usedPercent = request.body.usedPercent === null ? null : number(request, 'usedPercent')
      computers.setQuota(request.params.id ?? '', textField(request.body, 'providerId'), usedPercent)
    },
    'POST /__sandbox/computers/:id/offer-models': (request) =>
      computers.offerModels(request.params.id ?? '', number(request, 'count')),
    'POST /__sandbox/computers/:id/close-channels': ({ params, body }) =>
      computers.closeChannels(params.id ?? '', Array.isArray(body.names) ? body.names.map(String) : []),
    'POST /__sandbox/computers/:id/favorite': ({ params, body }) =>
      computers.changeFavorite(params.id ?? '', body.change),
    'POST /__sandbox/computers/:id/automations': ({ params, body }) => {
      const added = computers.addAutomation(params.id ?? '', body)
      // Where nothing was added, the id is an explicit null; an undefined one would vanish from
      // the JSON.
      return { id: added?.id ?? null }
    },
    'POST /__sandbox/computers/:id/workers': (request) => {
      const { params, body } = request
      const count = number(request, 'count')
      computers.addWorkers(params.id ?? '', textField(body, 'title'), count, optionalText(body, 'task'))
    },
    'POST /__sandbox/computers/:id/run-automation': ({ params, body }) =>
      computers.runAutomation(params.id ?? '', textField(body, 'id')),
    'POST /__sandbox/computers/:id/teammate': ({ params, body }) =>
      computers.changeTeammate(params.id ?? '', textField(body, 'id'), body),
    'POST /__sandbox/computers/:id/companion-level': (request) =>
      computers.setCompanionLevel(request.params.id ?? '', number(request, 'level')),
    'POST /__sandbox/computers/:id/refuse-decision': ({ params }) => computers.refuseNextDecision(params.id ?? ''),
    'POST /__sandbox/agents': ({ body }) => computers.holdAgents(body.held === true),
    'POST /__sandbox/computers/:id/delay-answer': (request) =>
      computers.delayNextAnswer(request.params.id ?? '', textField(request.body, 'channel'), number(request, 'ms')),
    'POST /__sandbox/computers/:id/refuse-call': ({ params, body }) =>
      computers.refuseNextCall(params.id ?? '', textField(body, 'channel'), optionalText(body, 'holding')),
    'POST /__sandbox/computers/:id/hang-after-call': ({ params, body }) =>
      computers.hangAfterNextCall(params.id ?? '', textField(body, 'channel')),
    'POST /__sandbox/computers/:id/screen': ({ params, body }) => computers.setScreen(params.id ?? '', body),
    'GET /__sandbox/computers/:id/desk': async ({ params }) => ({ desk: await computers.desk(params.id ?? '') }),
    'POST /__sandbox/computers/:id/hang': (request) => computers.hang(request.params.id ?? '', number(request, 'ms')),
    'POST /__sandbox/computers/:id/fail-direct-paths': ({ params }) => computers.failDirectPaths(params.id ?? ''),
    'POST /__sandbox/computers/:id/presence': ({ params, body }) => {
      // Only real booleans count. The text "false" becomes undefined, the same as a field that was
      // not sent.
      const flag = (value: unknown) => (typeof value === 'boolean' ? value : undefined)
      // The account is looked up before anything is set, so an unknown computer changes neither
      // the relay nor the computers.
      relay.setPresence(computerAccount(params.id ?? ''), params.id ?? '', {
        remoteControlEnabled: flag(body.remoteControlEnabled),
        busy: flag(body.busy),
      })
      // The relay's word alone would last until the computer says hello again.
      const isEnabled = flag(body.remoteControlEnabled)
      // Compared with undefined and not just tested for truth, so that switching remote control
      // off reaches the computer as well. `busy` is told to the relay alone.
      if (isEnabled !== undefined) computers.setRemoteControl(params.id ?? '', isEnabled)
    },
  }
  // The check is put around the finished table, so a route added above is covered without doing
  // anything itself.
  return forRunnerOnly(routes)
}

/** Routes by which whoever runs a server steers it. */
export const forRunnerOnly = (routes: Routes): Routes =>
  Object.fromEntries(Object.entries(routes).map(([key, handler]) => [key, fromHere(handler)]))

/**
 * The last is how a socket that listens on IPv6 and takes IPv4 too reports a local IPv4 caller.
 * The comparison is by exact text, so other addresses of the loopback range are not let in.
 */
const LOOPBACK = ['127.0.0.1', '::1', '::ffff:127.0.0.1']

/** A page of another site may send requests to localhost, but it must name itself when it does. */
const fromHere =
  (handler: Handler): Handler =>
  (request) => {
    // Programs such as a test runner usually send no origin and are judged by their address alone.
    const { origin } = request.headers
    // Node gives no remote address once the socket is gone; such a request matches no entry and is
    // refused.
    const isNeighbour = !LOOPBACK.includes(request.incoming.socket.remoteAddress ?? '')
    // Both tests are needed: a browser on this machine has a loopback address whatever page it
    // shows, so only the origin tells a foreign page apart. The handler has not run yet when this
    // throws.
    if (isNeighbour || (origin && !isLoopbackUrl(origin))) throw new Refusal(403, 'FORBIDDEN', 'Not for other sites')
    return handler(request)
  }
