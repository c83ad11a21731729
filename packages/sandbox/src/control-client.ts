import type { Desk } from 'computer/remote-desktop/host-screen'
import type { ScreenChange, TeammateChange } from 'computer/types'
import type { ModelFavoriteMutation } from 'tamber-shared/model-favorites'
import type { NotificationEvent } from 'tamber-shared/notifications'
import type { GroupMessage, NewGroup } from './cloud/chat/group-steering.ts'
import type { StoredObject } from './cloud/files/object-store.ts'
import type { LogUpload } from './cloud/log-service.ts'
import type { CatalogTrouble, NewModel } from './cloud/model-service.ts'
import type { SentMessage } from './cloud/outbox.ts'
import type { Behaviour } from './cloud/sign-in/seeds.ts'
import type { Computer } from './computers.ts'
import type { FrameFault } from './faults/frame-faults.ts'
import type { HttpFault } from './faults/http-faults.ts'
import type { ServedModel } from './model-server.ts'
import type { JoinLinkKind } from './self-hosted/pairing.ts'
import type { JoinRequest } from './self-hosted/skein/join-requests.ts'
import type { UpdateOffer, UpdateServerAddress } from './updates/update-server.ts'
import type { VoiceTrouble } from './voice/recognition.ts'
import type { VoiceReport } from './voice/voice-service.ts'

export type { Behaviour, Computer, FrameFault, HttpFault, SentMessage, UpdateServerAddress }

export interface SandboxPerson {
  /** Also the id of the personal account. */
  id: string
  name: string
  email: string | null
  computers: Computer[]
}

/** How tests steer a running sandbox. Each call resolves when the sandbox has done it. */
export interface SandboxControl {
  /** A person of the test's own, so that tests on one sandbox don't meet. */
  addPerson(person: {
    name: string
    email?: string
    behaviour?: Behaviour
    /** Of the personal account. */
    computers?: string[]
    /** Ids; the account in one is "<person>-<organisation>". */
    organisations?: string[]
  }): Promise<SandboxPerson>
  /** Completes a deletion that waits for its date. */
  finishDeletion(emailOrId: string): Promise<void>
  /** Codes and notifications "sent" to a contact or device, newest first. */
  messages(to?: string): Promise<SentMessage[]>
  /** What a push service would have brought to the phone with this token since the last call. */
  takePushes(token: string): Promise<NotificationEvent[]>
  /** The newest code sent to a contact; waits up to five seconds for it. */
  codeFor(contact: string): Promise<string>
  /** What Google or WeChat on the phone would hand over. Without an e-mail address: for someone new. */
  socialCredential(provider: string, email?: string): Promise<string>
  /** Sharing begins on the computer: this does it there, and gives the invitation for others. The title finds the task. */
  shareTask(task: {
    deviceId: string
    sessionId?: string
    title: string
  }): Promise<{ sharedTaskId: string; invitation: string; path: string }>

  /** Updates for phones, served over https; resolves to where, and to the certificate to trust. */
  offerUpdates(offer: UpdateOffer): Promise<UpdateServerAddress>
  /** What a phone has sent to support under this code; null when nothing came. */
  logUpload(code: string): Promise<Record<string, unknown> | null>
  /** What lies in the object storage, oldest first. */
  storedObjects(): Promise<StoredObject[]>
  /** The object storage has lost all of it. */
  loseStoredObjects(): Promise<void>

  /** What goes wrong with the service that writes down speech; without a trouble, all is well again. */
  troubleVoice(trouble: VoiceTrouble): Promise<void>
  voiceReport(): Promise<VoiceReport>

  /** A group of people and bots in the cloud; its first person owns it. */
  addGroup(group: NewGroup): Promise<{ groupId: string; bots: string[] }>
  /** Somebody writes there without an app; "@" and the name of a bot calls it. */
  sayInGroup(message: GroupMessage): Promise<void>
  /** Whoever runs the group has put this person out of it. */
  removeFromGroup(groupId: string, person: string): Promise<void>
  /** What the chat service kept of past changes is lost, in one group or everywhere. */
  resetChatLog(groupId?: string): Promise<void>
  /** The chat's open sockets stay open and never say anything again. */
  silenceChat(): Promise<void>

  expireAccessTokens(): Promise<void>
  setAccessTokenLifetime(seconds: number): Promise<void>
  /** Every refresh answers this code until `clearFaults`. */
  refuseRefresh(code: string): Promise<void>

  faultFrames(fault: FrameFault): Promise<void>
  faultHttp(fault: HttpFault): Promise<void>
  clearFaults(): Promise<void>

  /** Without a device: every connection. Resolves to the number of connections closed. */
  closeConnections(close: { code?: number; reason?: string; deviceId?: string }): Promise<number>
  takeRelayAway(ms: number): Promise<void>
  silenceRelay(ms: number, deviceId?: string): Promise<void>

  computers(): Promise<Computer[]>
  /** Fails where none has this name. */
  computer(name: string): Promise<Computer>
  /** A showcase holds one thing of everything that phones can show. */
  addComputer(computer: { accountId: string; name: string; running?: boolean; isShowcase?: boolean }): Promise<Computer>
  startComputer(deviceId: string): Promise<void>
  stopComputer(deviceId: string): Promise<void>
  restartComputer(deviceId: string, downMs?: number): Promise<void>
  setPresence(deviceId: string, presence: { remoteControlEnabled?: boolean; busy?: boolean }): Promise<void>
  /** How many phones a computer reaches past the relay. */
  directPaths(deviceId: string): Promise<number>
  /** The computer's next answer on a direct path is lost, and all these paths with it. */
  failDirectPaths(deviceId: string): Promise<void>
  /** So much of a provider's week is used up; null: the computer says nothing about quotas from now on. */
  setQuota(deviceId: string, providerId: string, usedPercent: number | null): Promise<void>
  /** As the computer's owner does; null gives the project its folder's name again. */
  nameProject(deviceId: string, path: string, alias: string | null): Promise<void>
  /** The computer's owner signs in to a provider with so many models. */
  offerModels(deviceId: string, count: number): Promise<void>
  /** A new catalogue of models, with one more of the OpenAI subscription; all computers look for it at once. */
  publishModel(model: NewModel): Promise<void>
  /** The next catalogue is one like this, until a good one is published; all computers look for it at once. */
  troubleCatalog(trouble: CatalogTrouble): Promise<void>
  /** The organisation's keys no longer open anything. */
  revokeKeys(organisation: string): Promise<void>
  /** Nobody can use what this account lends, until it goes on. */
  pauseShares(accountId: string, isPaused: boolean): Promise<void>
  /** A model server under somebody's desk; resolves to its address. */
  startModelServer(models: ServedModel[]): Promise<string>
  stopModelServer(): Promise<void>
  /** Until it starts again, the computer is one that doesn't open these channels to phones yet. */
  closeChannels(deviceId: string, names: string[]): Promise<void>
  /** As the computer's owner does at the desk; the change has the form in which phones send it. */
  changeFavorite(deviceId: string, change: ModelFavoriteMutation): Promise<void>
  /** An automation of the computer's, in the form in which phones send it; `needsPlugin` names what it can't do without. */
  addAutomation(deviceId: string, automation: { name: string; [field: string]: unknown }): Promise<{ id: string }>
  /** As if its time had come. */
  runAutomation(deviceId: string, id: string): Promise<void>
  /** As from another phone: so many agents join the team of the task with this title, each with this task. */
  addWorkers(deviceId: string, title: string, count: number, task?: string): Promise<void>
  changeTeammate(deviceId: string, id: string, change: TeammateChange): Promise<void>
  /** What the computer can do for companions of the cloud: 0 nothing, 1 take them in, from 2 on let them go as well. */
  setCompanionLevel(deviceId: string, level: number): Promise<void>
  /** The next answer to an agent's request is not taken. */
  refuseNextDecision(deviceId: string): Promise<void>
  /** What agents do on all computers stands still, so that a test need not race them. */
  holdAgents(): Promise<void>
  letAgentsGoOn(): Promise<void>
  /** The computer stays connected, but for so long it neither hears its phones nor answers them; 0 ends that at once. */
  hangComputer(deviceId: string, ms: number): Promise<void>
  /** Remote desktop as its owner sets it at the desk, or as the machine fails. */
  setScreen(deviceId: string, change: ScreenChange): Promise<void>
  /** What somebody in front of the computer would notice. */
  desk(deviceId: string): Promise<Desk>
  /** The computer refuses the next call of this channel, such as "tamber:input:enqueue"; with a text, one that holds it. */
  refuseNextCall(deviceId: string, channel: string, holding?: string): Promise<void>
  /** The computer does what it is asked, and says so only then; a day later is never. */
  delayNextAnswer(deviceId: string, channel: string, ms: number): Promise<void>
  /** The computer does what the next call of this channel asks, and hangs before it can say so. */
  hangAfterNextCall(deviceId: string, channel: string): Promise<void>

  /** Only at a relay started with `--relay-for`: invites a phone, and lets in or refuses who used the link. */
  createJoinLink(kind?: JoinLinkKind): Promise<string>
  pairings(): Promise<JoinRequest[]>
  decidePairing(id: string, allow: boolean): Promise<void>
  /** The relay's owner puts the device out, whatever it is doing. */
  removeMember(deviceId: string): Promise<void>
  /** The relay's peer network loses this share of all datagrams, from 0 to 1. */
  loseDatagrams(share: number): Promise<void>
  /** The network shows certificates that the relay's owner never signed. */
  lieAboutDevices(lies: boolean): Promise<void>
}

export function createSandboxControl(origin: string): SandboxControl {
  async function ask<Answer>(path: string, body?: object): Promise<Answer> {
    const response = await fetch(`${origin}/__sandbox/${path}`, {
      ...(body && { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }),
    })
    const answer = await response.json()
    if (!response.ok) throw new Error(`The sandbox refused ${path}: ${answer.error?.message ?? response.status}`)
    return answer
  }
  const tell = async (path: string, body: object = {}) => void (await ask(path, body))
  const messages = async (to?: string) =>
    (await ask<{ messages: SentMessage[] }>(`messages${to === undefined ? '' : `?to=${encodeURIComponent(to)}`}`))
      .messages
  const computers = async () => (await ask<{ computers: Computer[] }>('computers')).computers

  return {
    addPerson: (person) => ask('people', person),
    finishDeletion: (person) => tell(`people/${encodeURIComponent(person)}/finish-deletion`),
    messages,
    takePushes: async (token) => (await ask<{ pushes: NotificationEvent[] }>('pushes', { token })).pushes,
    async codeFor(contact) {
      for (let attempt = 0; attempt < 50; attempt++) {
        const code = (await messages(contact)).find((message) => message.kind === 'code')
        if (code) return code.text
        await new Promise((resolve) => setTimeout(resolve, 100))
      }
      throw new Error(`No code was sent to ${contact}`)
    },
    socialCredential: async (provider, email) =>
      (await ask<{ credential: string }>('social-credentials', { provider, email })).credential,
    shareTask: (task) => ask('shared-tasks', task),

    offerUpdates: (offer) => ask('updates', offer),
    logUpload: async (code) =>
      (await ask<{ upload: LogUpload | null }>(`log-uploads/${encodeURIComponent(code)}`)).upload?.body ?? null,
    storedObjects: async () => (await ask<{ objects: StoredObject[] }>('objects')).objects,
    loseStoredObjects: () => tell('objects/lose'),
    troubleVoice: (trouble) => tell('voice', trouble),
    voiceReport: () => ask('voice'),
    addGroup: (group) => ask('groups', group),
    sayInGroup: ({ groupId, ...message }) => tell(`groups/${groupId}/say`, message),
    removeFromGroup: (groupId, person) => tell(`groups/${groupId}/remove`, { person }),
    resetChatLog: (groupId) => tell('chat/reset-log', { groupId }),
    silenceChat: () => tell('chat/silence'),
    expireAccessTokens: () => tell('tokens/expire'),
    setAccessTokenLifetime: (seconds) => tell('tokens/lifetime', { seconds }),
    refuseRefresh: (code) => tell('tokens/refuse-refresh', { code }),

    faultFrames: (fault) => tell('faults/frames', fault),
    faultHttp: (fault) => tell('faults/http', fault),
    clearFaults: () => tell('faults/clear'),

    closeConnections: async (close) => (await ask<{ closed: number }>('relay/close', close)).closed,
    takeRelayAway: (ms) => tell('relay/away', { ms }),
    silenceRelay: (ms, deviceId) => tell('relay/silent', { ms, deviceId }),

    computers,
    async computer(name) {
      const found = (await computers()).find((one) => one.name === name)
      if (!found) throw new Error(`There is no computer with the name ${name}`)
      return found
    },
    addComputer: (computer) => ask('computers', computer),
    startComputer: (deviceId) => tell(`computers/${deviceId}/start`),
    stopComputer: (deviceId) => tell(`computers/${deviceId}/stop`),
    restartComputer: (deviceId, downMs = 0) => tell(`computers/${deviceId}/restart`, { downMs }),
    setPresence: (deviceId, presence) => tell(`computers/${deviceId}/presence`, presence),
    directPaths: async (deviceId) => (await ask<{ phones: number }>(`computers/${deviceId}/direct-paths`)).phones,
    setQuota: (deviceId, providerId, usedPercent) => tell(`computers/${deviceId}/quota`, { providerId, usedPercent }),
    nameProject: (deviceId, path, alias) =>
      tell(`computers/${deviceId}/project-name`, { path, alias: alias ?? undefined }),
    offerModels: (deviceId, count) => tell(`computers/${deviceId}/offer-models`, { count }),
    publishModel: (model) => tell('models/publish', model),
    troubleCatalog: (trouble) => tell('models/trouble', { trouble }),
    revokeKeys: (organisation) => tell('models/revoke-keys', { organisation }),
    pauseShares: (accountId, isPaused) => tell('models/pause-shares', { accountId, isPaused }),
    startModelServer: async (models) => (await ask<{ address: string }>('models/server', { models })).address,
    stopModelServer: () => tell('models/server/stop'),
    closeChannels: (deviceId, names) => tell(`computers/${deviceId}/close-channels`, { names }),
    changeFavorite: (deviceId, change) => tell(`computers/${deviceId}/favorite`, { change }),
    addAutomation: (deviceId, automation) => ask(`computers/${deviceId}/automations`, automation),
    addWorkers: (deviceId, title, count, task) => tell(`computers/${deviceId}/workers`, { title, count, task }),
    runAutomation: (deviceId, id) => tell(`computers/${deviceId}/run-automation`, { id }),
    changeTeammate: (deviceId, id, change) => tell(`computers/${deviceId}/teammate`, { ...change, id }),
    setCompanionLevel: (deviceId, level) => tell(`computers/${deviceId}/companion-level`, { level }),
    refuseNextDecision: (deviceId) => tell(`computers/${deviceId}/refuse-decision`),
    holdAgents: () => tell('agents', { held: true }),
    letAgentsGoOn: () => tell('agents', { held: false }),
    delayNextAnswer: (deviceId, channel, ms) => tell(`computers/${deviceId}/delay-answer`, { channel, ms }),
    refuseNextCall: (deviceId, channel, holding) => tell(`computers/${deviceId}/refuse-call`, { channel, holding }),
    hangAfterNextCall: (deviceId, channel) => tell(`computers/${deviceId}/hang-after-call`, { channel }),
    setScreen: (deviceId, change) => tell(`computers/${deviceId}/screen`, change),
    desk: async (deviceId) => (await ask<{ desk: Desk }>(`computers/${deviceId}/desk`)).desk,
    hangComputer: (deviceId, ms) => tell(`computers/${deviceId}/hang`, { ms }),
    failDirectPaths: (deviceId) => tell(`computers/${deviceId}/fail-direct-paths`),

    createJoinLink: async (kind = {}) => (await ask<{ link: string }>('join-links', kind)).link,
    pairings: async () => (await ask<{ pairings: JoinRequest[] }>('pairings')).pairings,
    decidePairing: (id, allow) => tell(`pairings/${id}`, { allow }),
    removeMember: (deviceId) => tell(`members/${deviceId}/remove`),
    loseDatagrams: (share) => tell('skein/lose', { share }),
    lieAboutDevices: (lies) => tell('skein/lie', { lies }),
  }
}
