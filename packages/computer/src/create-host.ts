/*
 * Puts together one computer from its store, machine and relay, and returns the handle that
 * starts, stops and steers it. Its parts share a single desktop object, which is filled in two
 * steps because some of them need the others. Events leave through push, which informs the phones
 * and then the parts that react to them. Calls from phones come in through invoke, which checks
 * them and passes them to a channel. Nothing reaches the phones' link until start has prepared the
 * stored data.
 */
import { encodeModelSpeedPayload } from 'tamber-shared/answers/model-speed'
import { encodeSessionTagCatalog } from 'tamber-shared/answers/session-tag-catalog'
import { REMOTE_INVOKE_ALLOWLIST } from 'tamber-shared/channels'
import { sleep } from 'tamber-shared/clock'
import { Agents } from './agent/agents.ts'
import { CHANNEL_GROUPS } from './channels/all.ts'
import type { Channel } from './channels/channel.ts'
import { admitGuest } from './channels/guests.ts'
import { nameProject } from './channels/projects.ts'
import { changeTeammate } from './collections/teammates.ts'
import { noticeDelegation, settleDelegations } from './companions/conversation/delegations.ts'
import { followCompanionHomes } from './companions/home/companion-home.ts'
import { companionCloudLevel, setCompanionCloudLevel } from './companions/home/home-channels.ts'
import { Activities } from './data/activities.ts'
import { changeFavorites } from './data/favorites.ts'
import { InputQueues } from './data/input-queues.ts'
import { Interactions } from './data/interactions.ts'
import { Sessions } from './data/sessions.ts'
import { Subscriptions } from './data/subscriptions.ts'
import { turnReport } from './data/turn-reports.ts'
import type { Desktop, PushToPhones } from './desktop.ts'
import { FilePeer } from './file-peer/file-peer.ts'
import { FolderWatches } from './folder-watches.ts'
import { followCloudGroups } from './groups/cloud-groups.ts'
import { HostGroups } from './groups/host-groups.ts'
import { HistoryViews } from './history/history-views.ts'
import type { PhoneLink } from './link/phone-link.ts'
import { Phones } from './link/phones.ts'
import { MediaFiles } from './media-files.ts'
import { ComputerModels } from './models/computer-models.ts'
import { offerModels } from './models/resold-models.ts'
import { join } from './paths.ts'
import { Plugins } from './plugins/installed-plugins.ts'
import { OpenPages } from './plugins/open-pages.ts'
import { PluginNeeds } from './plugins/plugin-channel.ts'
import { PluginSettingsPages } from './plugins/settings/settings-pages.ts'
import { Refusal } from './refusal.ts'
import { shareScreen } from './remote-desktop/share-screen.ts'
import { Scheduler } from './schedules/scheduler.ts'
import { seedComputer } from './seeds/seed-computer.ts'
import { Blobs } from './sent-files/blobs.ts'
import { ReceivedAttachments } from './sent-files/received-attachments.ts'
import { SentFiles } from './sent-files/sent-files.ts'
import { Teams } from './team/teams.ts'
import type { Host, HostOptions } from './types.ts'
import { WorkFolder } from './work-folder.ts'

/**
 * The store keeps the switch under this key. It counts as on until somebody has set it.
 */
const REMOTE_CONTROL = 'remote control'

/** One desktop computer: what it keeps, its agents, and the channels by which phones reach both. */
export function createHost(options: HostOptions): Host {
  const { store, machine, clock, relay, name, deviceId, accountId, workFolder } = options
  const phones = new Phones({
    relay,
    clock,
    name,
    createPeer: machine.createPeer,
    packing: machine.packing,
    presence: { remoteControlEnabled: store.value(REMOTE_CONTROL, true), busy: false },
    // invoke needs the desktop and the channels, which are created further down. That works
    // because phones are only started in start, when both exist.
    invoke: (link, channel, args) => invoke(link, channel, args),
  })
  // The host listens to its own events here: groups, teams, the scheduler and delegations see what
  // the phones are sent. It reads the desktop when called, so no part may push while it is being
  // constructed, before the scheduler below is set.
  const push: PushToPhones = (channel, payload, ownerStamp) => {
    phones.push(channel, payload, ownerStamp)
    desktop.groups.turns.notice(channel, payload)
    desktop.teams.notice(channel, payload)
    desktop.scheduler.notice(channel, payload)
    noticeDelegation(desktop, channel, payload)
  }
  const isWatched = (topic: string) => phones.follows(topic)
  const isRunning = (sessionId: string) => desktop.agents.isRunning(sessionId)
  const files = new WorkFolder(workFolder, machine)
  const blobs = new Blobs(join(workFolder, '.zephyn', 'blobs'), machine.disk)
  const media = new MediaFiles(files, blobs)
  // Received files lie beside the work folder, not in it: for "/home/garden" they go to
  // "/home/garden-received". The blobs above are kept inside.
  const attachments = new ReceivedAttachments(`${workFolder}-received`, blobs)
  const inProgress = {
    options,
    store,
    push,
    files,
    blobs,
    media,
    filePeer: new FilePeer({ machine, media, attachments, invoke: (...call) => invoke(...call) }),
    sentFiles: new SentFiles(blobs, options.objects),
    sessions: new Sessions(store, push),
    activities: new Activities(store, push, isWatched, (counts, news) => {
      // The counts go out after each change. The owner is notified only if there is news and
      // turnReport makes a report of it.
      options.reportTasks?.(counts)
      const report = news && turnReport(store.session(news.sessionId), news.phase, deviceId)
      if (report) phones.notifyOwner(report)
    }),
    interactions: new Interactions(push),
    pluginNeeds: new PluginNeeds(),
    plugins: new Plugins({ store, push, files, blobs, options }, new OpenPages(clock)),
    inputs: new InputQueues(store, clock),
    subscriptions: new Subscriptions(store, clock.now, () => push('subscription-accounts:changed', {})),
    models: new ComputerModels(options, store, push),
    history: new HistoryViews(store, push, isWatched, isRunning),
    watches: new FolderWatches(files, push, isWatched),
    ownerStamp: { dataOwnerId: accountId, ownerGeneration: 1 },
    screen: shareScreen(options),
  }
  // The cast hides that agents, groups, teams, pluginSettings and scheduler are still undefined.
  // Each of them gets the desktop in its constructor, so a constructor may read only what has been
  // set before it; anything later has to wait until it is used.
  const desktop = inProgress as Desktop
  // The option wins over the environment, even when it is 0, and without either the pace is 1.
  const pace = options.agentPace ?? Number(process.env.SANDBOX_AGENT_PACE ?? 1)
  desktop.agents = new Agents(desktop, pace, (busy) => phones.setPresence({ busy }))
  desktop.groups = new HostGroups(desktop)
  desktop.teams = new Teams(desktop)
  desktop.pluginSettings = new PluginSettingsPages(desktop)
  desktop.scheduler = new Scheduler(desktop)
  // These do nothing at first, so stop can call them even if start never ran or there is no group
  // work to follow.
  let leaveCloudGroups = () => {}
  let leaveCompanionHomes = () => {}

  const channels = new Map<string, Channel>()
  // Channels are found by name, so if two groups offer the same name, the later one replaces the
  // earlier.
  for (const channel of CHANNEL_GROUPS.flatMap((group) => group(desktop))) channels.set(channel.name, channel)

  // The first three hold requests for a single call, by channel name, and invoke removes each when
  // it is used. Names in closed stay there as long as this host exists.
  const refusedOnRequest = new Map<string, string>()
  const lateOnRequest = new Map<string, number>()
  const lastOnRequest = new Set<string>()
  const closed = new Set<string>()
  async function invoke(link: PhoneLink, name: string, args: unknown[]): Promise<unknown> {
    // A name has to be on the shared allowlist, not closed, and offered by a channel. If one of
    // these fails, the phone gets the same refusal, so it can't tell which.
    const channel = REMOTE_INVOKE_ALLOWLIST.has(name) && !closed.has(name) ? channels.get(name) : undefined
    if (!channel) throw new Refusal('CHANNEL_NOT_ALLOWED', `${name} is not open to phones`)
    const refused = refusedOnRequest.get(name)
    // The text is looked for in the arguments as JSON. A call that doesn't contain it goes on as
    // usual, and the refusal keeps waiting for one that does.
    if (refused !== undefined && JSON.stringify(args).includes(refused)) {
      // Removed before the throw, so that the same call succeeds when it is sent again.
      refusedOnRequest.delete(name)
      throw new Refusal('IPC_ERROR', 'Refused on request')
    }
    // Guests are checked before the channel does any work; if admitGuest throws, nothing has been
    // changed by the channel.
    if (link.guest) await admitGuest(desktop, link, name, args)
    const answer = await channel.answer(args, link)
    // Comes after the channel has answered, so the work is done although the link hangs. If the
    // channel throws, this line isn't reached and the request waits for the next call.
    if (lastOnRequest.delete(name)) phones.hang(Number.POSITIVE_INFINITY)
    const lateMs = lateOnRequest.get(name)
    // Forgotten before the wait, so a second call that arrives meanwhile isn't delayed too. With
    // 5000 the first answer comes 5 seconds later by the host's clock.
    lateOnRequest.delete(name)
    if (lateMs) await sleep(lateMs, clock)
    return encodeSessionTagCatalog(name, args, encodeModelSpeedPayload(name, answer))
  }

  return {
    start() {
      const { seed = seedComputer } = options
      // Seeding comes first, so that the steps below, such as the loop over the stored sessions,
      // find what it has put there.
      seed(desktop)
      desktop.models.start()
      // Interrupted work is settled before the phones start and before any session is advanced
      // below.
      desktop.agents.settleInterrupted()
      phones.start()
      desktop.plugins.resume()
      desktop.scheduler.start()
      leaveCompanionHomes = followCompanionHomes(desktop)
      for (const { id } of store.sessions()) desktop.agents.advance(id)
      settleDelegations(desktop)
      if (options.groupWork) leaveCloudGroups = followCloudGroups(options.groupWork, desktop.groups.turns)
    },
    async stop() {
      leaveCloudGroups()
      leaveCompanionHomes()
      // Ending the agents begins here but is awaited last, so the phones, watches and plugins stop
      // without waiting for them. The promise from stop settles only after the agents have ended.
      const ended = desktop.agents.kill()
      phones.stop()
      desktop.filePeer.stop()
      desktop.watches.stop()
      desktop.plugins.stopAll()
      desktop.scheduler.stop()
      desktop.models.stop()
      desktop.screen?.viewings.stop()
      await ended
    },
    directPaths: () => phones.directPaths,
    failDirectPaths: () => phones.failDirectPaths(),
    refuseNextDecision: () => desktop.interactions.refuseNext(),
    holdAgents(isHeld) {
      desktop.agents.isHeld = isHeld
    },
    hang: (ms) => phones.hang(ms),
    async setScreen({ endsViewing, cutsVideo, ...settings }) {
      // endsViewing and cutsVideo are taken out first, because they are orders for this moment and
      // not settings to keep. Without a screen, the settings go into an object that is thrown
      // away.
      Object.assign(desktop.screen?.settings ?? {}, settings)
      if (cutsVideo) await desktop.screen?.screen.stopVideo()
      if (endsViewing) await desktop.screen?.viewings.endByOwner()
    },
    desk: async () => desktop.screen?.screen.desk(),
    delayNextAnswer: (channel, ms) => void lateOnRequest.set(channel, ms),
    // Holds one refusal for each channel: a second request for the same name replaces the first.
    refuseNextCall: (channel, holding = '') => void refusedOnRequest.set(channel, holding),
    hangAfterNextCall: (channel) => void lastOnRequest.add(channel),
    setQuota(providerId, usedPercent) {
      // null makes the subscriptions silent and leaves the last number alone. Any number, 0
      // included, ends the silence and is set.
      desktop.subscriptions.isSilent = usedPercent === null
      if (usedPercent !== null) desktop.subscriptions.setUsed(providerId, usedPercent)
    },
    offerModels: (count) => offerModels(desktop, count),
    refreshModels: () => desktop.models.refresh(),
    workers: desktop.teams.forOthers,
    providers: () => desktop.models.providers,
    lends: () => desktop.models.directory().providers,
    closeChannels(names) {
      for (const name of names) closed.add(name)
    },
    changeFavorite: (change) => changeFavorites(desktop, change),
    nameProject: (path, alias) => nameProject(desktop, path, alias),
    addAutomation: (input) => desktop.scheduler.add(input),
    addWorkers: (...team) => desktop.teams.addWorkers(...team),
    noticeNeighbour: (id) => desktop.teams.noticeNeighbour(id),
    runAutomation: (id) => desktop.scheduler.fire(id),
    changeTeammate: (id, change) => changeTeammate(desktop, id, change),
    companionLevel: () => companionCloudLevel(store),
    setCompanionLevel: (level) => setCompanionCloudLevel(store, level),
    setRemoteControl(isEnabled) {
      // Both are needed: the presence tells phones now, and the stored value is what the next host
      // created on this store starts with.
      store.setValue(REMOTE_CONTROL, isEnabled)
      phones.setPresence({ remoteControlEnabled: isEnabled })
    },
  }
}
