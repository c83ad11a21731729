/*
 * Puts the whole sandbox together in one process: state, accounts, relay, chat, voice, models,
 * computers and one HTTP server before them. startSandbox opens the state and folders, then
 * assemble creates the services, hands them to each other, adds their routes and starts the
 * server. Only then, with the port known, are computers added or resumed and the sample shares
 * made. Some services refer to others that are created later, through functions that must not run
 * before that. close takes it all down again, the state last.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { LENDER_CAPABILITIES } from 'computer/models/received-shares'
import { AURORA } from 'computer/seeds/own-providers'
import { type Clock, systemClock } from 'tamber-shared/clock'
import {
  PROVIDER_SHARE_DIRECT_SIGNAL_CAPABILITY,
  PROVIDER_SHARE_RELAY_CAPABILITY,
  RELAY_SOCKET_PATH,
  SERVER_CAPABILITY_NOTIFY,
  SHARED_TASK_RELAY_CAPABILITY,
} from 'tamber-shared/protocol'
import { SOCKET_AUTH_REFUSED } from 'tamber-shared/socket-auth'
import { anotherAppRoutes } from './cloud/another-app.ts'
import { createChatService } from './cloud/chat/chat-service.ts'
import { CHAT_SOCKET_PATH } from './cloud/chat/chat-socket.ts'
import { seedGroups } from './cloud/chat/seed-groups.ts'
import { deviceDirectoryRoutes } from './cloud/devices/device-directory.ts'
import { deviceIdentityRoutes } from './cloud/devices/device-identities.ts'
import { createDevices } from './cloud/devices/devices.ts'
import { addObjectRoutes } from './cloud/files/object-routes.ts'
import { checkWritable, createObjectStore } from './cloud/files/object-store.ts'
import { createLogService } from './cloud/log-service.ts'
import { createModelService } from './cloud/model-service.ts'
import { createNotifications } from './cloud/notifications/notifications.ts'
import { createOutbox } from './cloud/outbox.ts'
import { createPluginSignIns } from './cloud/plugin-sign-ins.ts'
import { createProviderShares, type ProviderShares } from './cloud/sharing/provider-shares.ts'
import { shareTask } from './cloud/sharing/share-task.ts'
import { createSharedTasks, type SharedTasks } from './cloud/sharing/shared-tasks.ts'
import { createAccountDeletions } from './cloud/sign-in/account-deletion.ts'
import { accountSessionRoutes } from './cloud/sign-in/account-sessions.ts'
import { authorizeRoutes } from './cloud/sign-in/authorize-pages.ts'
import { captchaRoutes } from './cloud/sign-in/captcha-page.ts'
import { createIdentity } from './cloud/sign-in/identity.ts'
import { identityCardRoutes } from './cloud/sign-in/identity-cards.ts'
import { SEED_PEOPLE } from './cloud/sign-in/seeds.ts'
import { createSignIn } from './cloud/sign-in/sign-in.ts'
import { type ComputerOptions, type Computers, createComputers } from './computers.ts'
import { controlRoutes } from './faults/control-routes.ts'
import { createFrameFaults } from './faults/frame-faults.ts'
import { createHttpFaults } from './faults/http-faults.ts'
import { createModelControl } from './faults/model-control-routes.ts'
import { createHostServices } from './host-services.ts'
import { createRelay } from './relay/relay.ts'
import { createRelaySockets } from './relay/relay-sockets.ts'
import { refuseUpgrade, startHttpServer } from './server/http-server.ts'
import { Refusal } from './server/reply.ts'
import { Router } from './server/router.ts'
import { createWebFiles } from './server/web-files.ts'
import { openState, type State } from './state.ts'
import { startUpdateServer, type UpdateServer } from './updates/update-server.ts'
import { modelRoutes } from './voice/model-routes.ts'
import { createVoiceService, VOICE_SOCKET_PATH } from './voice/voice-service.ts'

export interface SandboxOptions {
  /** 0 takes a free one. */
  port: number
  /** Everything that survives a restart; without it, nothing does. */
  stateFile?: string
  /** Holds a folder for each computer; without it, a temporary one that goes with the sandbox. */
  workFolder?: string
  /** The built web app. */
  webFolder?: string
  /** Password of every account. */
  password: string
  createHost: ComputerOptions['createHost']
  clock?: Clock
  /** Told what the sandbox would send to people. */
  print?: (line: string) => void
}

export interface Sandbox {
  readonly origin: string
  /** Leads into a task that Grace shares; null when it is gone. */
  readonly sharedTask?: string | null
  /**
   * Ends the computers, connections and servers before it closes the state. The sandbox is of no
   * use afterwards.
   */
  close(): Promise<void>
}

/** Where things lie; what nobody named is temporary and goes with the sandbox. */
export function chooseFolders({ stateFile, workFolder }: Pick<SandboxOptions, 'stateFile' | 'workFolder'>) {
  // A temporary folder is made as soon as one of the two is missing. With stateFile /data/s.sqlite
  // and no workFolder, the objects lie in /data/s.sqlite-objects and the work in the temporary
  // folder.
  const temporary = workFolder && stateFile ? null : mkdtempSync(join(tmpdir(), 'zephyn-sandbox-'))
  return {
    work: resolve(workFolder ?? join(temporary ?? '', 'work')),
    objects: stateFile ? `${resolve(stateFile)}-objects` : join(temporary ?? '', 'objects'),
    // Touches only the temporary folder; what the caller named stays. Does nothing when both were
    // named.
    removeTemporary: () => temporary && rmSync(temporary, { recursive: true, force: true }),
  }
}

export async function startSandbox(options: SandboxOptions): Promise<Sandbox> {
  // Opened before the folders are chosen, so a state file that can't be opened leaves no temporary
  // folder behind. Without a file, SQLite keeps the data in memory.
  const state = openState(options.stateFile ?? ':memory:')
  const folders = chooseFolders(options)
  // Shared by a failed start and a normal close, so that both let go of the same things.
  const release = () => {
    state.close()
    folders.removeTemporary()
  }
  try {
    // The await matters: without it a rejection would pass the catch by, and the state would stay
    // open.
    return await assemble(options, state, folders, release)
  } catch (error) {
    release()
    throw error
  }
}

async function assemble(
  options: SandboxOptions,
  state: State,
  folders: ReturnType<typeof chooseFolders>,
  release: () => void,
): Promise<Sandbox> {
  const clock = options.clock ?? systemClock
  // Checked before any service exists, so an unusable work folder stops the start early.
  await checkWritable(folders.work)

  const outbox = createOutbox(clock, options.print ?? (() => {}))
  const identity = createIdentity(state, clock, outbox)
  const deletions = createAccountDeletions(state, identity)
  const signIn = createSignIn(identity, deletions, options.password)
  const devices = createDevices(state, clock)
  const notifications = createNotifications(state, identity)
  const objects = createObjectStore(state, clock, folders.objects)
  const logService = createLogService(options.print ?? (() => {}))
  const displayName = (accountId: string) => identity.accounts.membership(accountId)?.displayName
  const sharedTasks = createSharedTasks(state, { clock, caller: identity.caller, displayName }, devices)
  const frameFaults = createFrameFaults(clock)
  const httpFaults = createHttpFaults(clock)

  // With port 0 the real number is known only once the server listens. Until then this holds the
  // wish, so whoever needs the address has to read it late, as the function in the next line does.
  let port = options.port
  const pluginSignIns = createPluginSignIns(() => `http://localhost:${port}`)

  let relayAwayUntil = 0
  // Compared anew at every call, so no timer has to bring the relay back. Taken away for 5000 at
  // clock time 2000, it is there again from 7000 on.
  const relayIsThere = () => relayAwayUntil <= clock.monotonic()
  const relay = createRelay({
    devices,
    gate: frameFaults,
    scopes: sharedTasks,
    notify: notifications.notify,
    capabilities: [
      SERVER_CAPABILITY_NOTIFY,
      SHARED_TASK_RELAY_CAPABILITY,
      PROVIDER_SHARE_RELAY_CAPABILITY,
      PROVIDER_SHARE_DIRECT_SIGNAL_CAPABILITY,
    ],
  })
  // A session that ends takes its relay connections with it, found by the sessionId that
  // authenticate put into the member. Chat listens for the same event further down.
  identity.sessions.onEnded((sessionId) => {
    const { code, reason } = SOCKET_AUTH_REFUSED
    relay.disconnect((member) => member.sessionId === sessionId, code, reason)
    notifications.endSession(sessionId)
  })
  sharedTasks.onRevoked(relay.deliver)
  const relaySockets = createRelaySockets({
    connect: relay.connect,
    authenticate(authorization) {
      // Asked before the token is looked at, so a refusal that was ordered also hits a valid
      // sign-in.
      if (httpFaults.hit('GET', RELAY_SOCKET_PATH)) throw new Refusal(401, 'INVALID_TOKEN', 'Refused on request')
      const { account, deviceId, session } = identity.authenticate(authorization)
      // signedInAt is what the relay compares with the time a device was removed.
      return { accountId: account.id, deviceId, signedInAt: session.createdAt, sessionId: session.id }
    },
  })

  const router = new Router()
  const signObject = addObjectRoutes(router, {
    ...{ identity, objects, sign: identity.tokens.deriveSecret, sharesTask: sharedTasks.takesPart },
  })
  const chat = createChatService(state, identity, objects, signObject)
  identity.sessions.onEnded(chat.endSession)

  const models = createModelService(identity.accounts, identity.tokens.deriveSecret)
  // computers is declared only below. This function may mention it, but running it before that
  // declaration would throw.
  const providerShares = createProviderShares(state, identity, ({ deviceId }) => computers.lends(deviceId) !== null)
  const hostServices = createHostServices(
    ...([objects, sharedTasks, notifications, pluginSignIns, options.password, chat.workFor] as const),
  )
  const computers: Computers = createComputers({
    state,
    clock,
    relay,
    devices,
    relayIsThere,
    // Made for one computer: the account and device are fixed here, so what it asks of provider
    // shares is asked in its own name. The port is read at this moment too, which is why computers
    // start after the server.
    services: (accountId, deviceId) => ({
      ...hostServices(accountId, deviceId),
      companionCloud: chat.homes.forComputer(accountId, deviceId),
      providerShares: {
        ask: (path, { method, body }) => providerShares.ask({ accountId, deviceId }, method, path, body),
        // Null when that computer lends nothing; otherwise its providers with the capabilities of
        // a lender.
        lender(hostId) {
          const providers = computers.lends(hostId)
          return providers && { capabilities: LENDER_CAPABILITIES, providers }
        },
      },
      modelService: {
        origin: `http://localhost:${port}`,
        authorization: models.credentialOf(accountId),
        log: options.print ?? (() => {}),
      },
    }),
    workFolder: folders.work,
    createHost: options.createHost,
  })

  // Stays null until a control route asks for it, so most of the sandbox never depends on it.
  let updateServer: Promise<UpdateServer> | null = null
  router.add(signIn.routes)
  router.add(pluginSignIns.routes)
  router.add(accountSessionRoutes(identity))
  router.add(authorizeRoutes(identity, signIn))
  router.add(captchaRoutes(signIn.captchas))
  router.add(anotherAppRoutes())
  router.add(deletions.routes())
  router.add(deviceDirectoryRoutes(identity, devices, relay))
  router.add(deviceIdentityRoutes(state, identity))
  router.add(identityCardRoutes(identity))
  router.add(notifications.routes)
  router.add(logService.routes)
  router.add(sharedTasks.routes)
  router.add(providerShares.routes)
  router.add(chat.routes)
  const voice = createVoiceService(identity, clock)
  router.add(voice.routes)
  router.add(modelRoutes)
  router.add(models.routes)
  const modelControl = createModelControl(models, providerShares, computers)
  router.add(modelControl.routes)
  router.add(
    controlRoutes({
      identity,
      signIn,
      deletions,
      relay,
      sharedTasks,
      objects,
      logService,
      // Keeps the promise, not the finished server, so that two calls in quick succession start
      // one server and share it.
      updateServer: () => (updateServer ??= startUpdateServer()),
      computers,
      chat,
      frameFaults,
      httpFaults,
      voice,
      takeRelayAway(ms) {
        // Set before the connections are cut: a device that comes back at once must already find
        // the relay away.
        relayAwayUntil = clock.monotonic() + ms
        relay.disconnect(() => true, 1001, 'relay is going away')
      },
      bringRelayBack() {
        // Only opens the door again; the devices have to connect anew by themselves.
        relayAwayUntil = 0
      },
    }),
  )

  const server = await startHttpServer({
    port: options.port,
    router,
    beforeRoute: httpFaults.beforeRoute,
    ...(options.webFolder && { webFiles: createWebFiles(options.webFolder) }),
    // Chat and voice go on while the relay is away. A relay socket is then destroyed without an
    // answer, unlike an unknown path, which gets a 404.
    onUpgrade(incoming, socket, head) {
      // The query is cut off, so /path?x=1 is compared as /path.
      const path = incoming.url?.split('?')[0]
      if (path === CHAT_SOCKET_PATH) chat.socket.upgrade(incoming, socket, head)
      else if (path === VOICE_SOCKET_PATH) voice.upgrade(incoming, socket, head)
      else if (path !== RELAY_SOCKET_PATH) refuseUpgrade(socket, '404 Not Found')
      else if (relayIsThere()) relaySockets.upgrade(incoming, socket, head)
      else socket.destroy()
    },
  })

  // From here on the address is right for plugin sign-ins and for the computers started below.
  port = server.port

  // An empty list means a first start, or a state without a file, and gets the computers of the
  // sample people. Otherwise the stored ones are resumed, and no samples are added to them.
  if (computers.list().length === 0)
    for (const person of SEED_PEOPLE)
      for (const computer of person.computers ?? []) computers.add({ accountId: person.id, ...computer })
  else computers.resume()
  seedGroups(chat.steering)
  // This and the invitation look for a computer in the list, so they have to come after it is
  // filled.
  lendToAda(providerShares, computers)
  const invitationToGrace = inviteToGrace(sharedTasks, computers)

  return {
    origin: `http://localhost:${server.port}`,
    sharedTask: invitationToGrace && `http://localhost:${server.port}${invitationToGrace}`,
    async close() {
      // The computers go first, while the relay and the services they use are still there.
      await computers.stopAll()
      // While the state is still open: each connection notes when its device was last seen.
      relay.disconnect(() => true, 1001, 'sandbox is ending')
      relaySockets.close()
      chat.socket.close()
      voice.close()
      // Waits for an update server that is still starting, so that it isn't left running; skipped
      // when none was asked for.
      await (await updateServer)?.close()
      await modelControl.close()
      await server.close()
      frameFaults.clear()
      // Last, because it closes the state and removes the temporary folder that the steps before
      // may still use.
      release()
    },
  }
}

/** Grace's Laptop lends a provider to Ada. */
function lendToAda(providerShares: ProviderShares, computers: Computers): void {
  // The first in the list when the account has several; with none, nothing is lent.
  const laptop = computers.list().find(({ accountId }) => accountId === 'grace')
  const { id, name: label } = AURORA
  if (laptop) providerShares.lendTo('ada', laptop, { id, label, deviceName: laptop.name })
}

/** Grace lets others into one of her tasks from the start; each start gives a new link to it. */
function inviteToGrace(sharedTasks: SharedTasks, computers: Computers): string | null {
  const laptop = computers.list().find(({ accountId }) => accountId === 'grace')
  const title = 'Explain the watering rules'
  // The task is found by its title, so this text must match that of a task on the computer.
  // Without the computer or the task there is no link, and the sandbox starts all the same.
  const sessionId = laptop && computers.findTask(laptop.deviceId, title)
  return sessionId ? shareTask(sharedTasks, laptop, { sessionId, title }).path : null
}
