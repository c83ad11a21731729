import { parseSkeinSharingInvitation } from 'tamber-shared/skein/sharing/invitations'
import { clearDeviceAccessRevoked, markDeviceAccessRevoked } from '@/device-link/provider/access-revocation'
import type { DeviceLinkOperations } from '@/device-link/provider/device-link-types'
import { parseSharedTaskInvitation, sharedTaskAccountName } from '@/invitations/invitation-links'
import { readSharedTaskDetail, type SharedTaskApi, type SharedTaskDetail } from '@/invitations/shared-task-api'
import { isSharedTaskGone, type SharedTaskErrorContext, sharedTaskErrorKey } from '@/invitations/shared-task-errors'
import { isSharedTaskPeer, sharedTaskHostPeer } from '@/labels/computers/scoped-peers'
import { asRecord } from '@/lib/read-record'
import { createStore } from '@/lib/store'
import { remoteSessionStore } from '../../store/remote-session-store'
import { forgetSharedTaskPeer } from '../forget-shared-task'
import {
  filterVisibleSharedTasks,
  readSharedTaskSession,
  sharedTaskDeviceIdFor,
  type VisibleSharedTask,
} from '../list/visible-shared-tasks'
import { notifySharedTaskMembershipChanged } from '../membership-notice'
import type { SharedTaskView } from './shared-task-view'

/** How a computer is asked about the tasks that it shares. */
export const SHARED_TASK_HOST_CHANNEL = 'tamber:shared-task'

const GAPS = 'sharedTask.connectionFailed'

export interface ShareState {
  /** The computer can share tasks at all. */
  available: boolean
  detail: SharedTaskDetail | null
}
export interface Notice {
  key: string
  params?: { count?: number }
  /** Nothing went wrong. */
  isGood?: boolean
}
export interface DeskState {
  busy: boolean
  notice: Notice | null
  /** The task on view is over for this user. */
  ended: boolean
  share: ShareState | null
  owned: readonly VisibleSharedTask[]
  joined: readonly VisibleSharedTask[]
  listsLoaded: boolean
  /** By shared task. */
  guestCounts: Readonly<Record<string, number>>
  deviceNames: Readonly<Record<string, string>>
  /** What the user has just joined by a pasted invitation. */
  justJoined: string | null
}

export interface DeskOptions {
  view: SharedTaskView
  accountId: string
  userName: () => string | null | undefined
  api: SharedTaskApi
  /** Undefined while nobody has said whether tasks can be shared. */
  isAvailable: () => boolean | undefined
  link: Pick<DeviceLinkOperations, 'openLink' | 'closeLink' | 'invoke' | 'readDeviceList'>
  /** The account that opened the screen is still signed in. */
  isOwnerCurrent: () => boolean
  /** Of the service, in which invitations must end. */
  server: string
  openSession: (session: { sessionId: string; deviceId: string; deviceName: string }) => void
  /** The name by which a computer without one is called. */
  hostDeviceName: () => string
}

type IsCurrent = () => boolean
type Action = (isCurrent: IsCurrent) => Promise<unknown>
interface RunOptions {
  reload?: boolean
  context?: SharedTaskErrorContext
}

/**
 * What one opening of the screen knows and does. Other parameters or another account get a desk of their own, so that
 * nothing that was begun here reaches them, or keeps their buttons waiting.
 */
export class SharedTaskDesk {
  readonly state = createStore<DeskState>({
    ...{ busy: false, notice: null, ended: false, share: null, owned: [], joined: [] },
    ...{ listsLoaded: false, guestCounts: {}, deviceNames: {}, justJoined: null },
  })
  private readonly options: DeskOptions
  /** One more with each action: what was read before it is old. */
  private generation = 0
  private isClosed = false
  /** An action came before the screen's first reading, or in the middle of it. */
  private isUnread = false

  constructor(options: DeskOptions) {
    this.options = options
  }

  close(): void {
    this.isClosed = true
  }

  /** Runs one thing at a time; whatever goes wrong ends in a sentence. */
  async run(action: Action, { reload = true, context = 'operation' }: RunOptions = {}): Promise<void> {
    // A question may be answered after the account that it was put to has gone.
    if (this.state.get().busy || this.isOver()) return
    this.update({ busy: true, notice: null })
    const isCurrent = this.beginGeneration()
    try {
      const available = this.options.isAvailable()
      if (available !== true) {
        this.tell(available === false ? 'sharedTask.upgrade' : 'sharedTask.retry')
        return
      }
      await action(isCurrent)
      if (reload && isCurrent()) await this.read(isCurrent)
    } catch (error) {
      if (isCurrent()) this.fail(error, context)
    } finally {
      this.update({ busy: false })
      if (this.isUnread) void this.load()
    }
  }

  /** Reads what the screen shows. A newer action makes it worthless. */
  async load(): Promise<void> {
    this.isUnread = true
    if (this.options.isAvailable() !== true || this.state.get().busy || this.isOver()) return
    const isCurrent = this.captureGeneration()
    try {
      await this.read(isCurrent)
    } catch (error) {
      if (!isCurrent()) return
      // What was said about an action stays.
      const { notice } = this.state.get()
      this.fail(error, 'operation')
      if (notice) this.update({ notice })
    }
    if (isCurrent()) this.isUnread = false
  }

  // Actions. Each takes what tells whether its result is still wanted.

  /** Shows the task in the session screen. */
  openTask = async (sharedTaskId: string, isCurrent: IsCurrent): Promise<void> => {
    const { api, link, accountId, openSession } = this.options
    const task = await api.get(sharedTaskId)
    if (!isCurrent()) return
    const deviceId = sharedTaskDeviceIdFor(task, accountId)
    if (task.status !== 'active') return this.end(deviceId)
    const isOwn = deviceId === task.hostDeviceId
    let deviceName = task.title
    if (isOwn) {
      const { devices } = await link.readDeviceList()
      if (!isCurrent()) return
      const computer = devices.find((device) => device.deviceId === deviceId)
      if (computer?.remoteControlEnabled === false) return this.tell('deviceLink.connectStep3')
      deviceName = computer?.name || this.options.hostDeviceName()
    }
    await link.openLink(deviceId)
    if (!isCurrent()) return
    const session = await readSharedTaskSession(link, deviceId, task.sessionId)
    if (!isCurrent() || session?.id !== task.sessionId) return
    if (isOwn) remoteSessionStore.upsertDeviceSession(deviceId, deviceName, session)
    else remoteSessionStore.setDeviceSessions(deviceId, deviceName, [session])
    // This screen gives way.
    this.isUnread = false
    openSession({ sessionId: task.sessionId, deviceId, deviceName })
  }

  /** Takes up an invitation; resolves to the task, unless the text was none or the task can't be shown. */
  join = async (text: string, isCurrent: IsCurrent): Promise<string | null> => {
    const { api, link, accountId, userName, server } = this.options
    const isFromPeerNetwork = parseSkeinSharingInvitation(text, 'shared-task') !== null
    const parsed = isFromPeerNetwork ? { ok: true as const, invitation: text } : parseSharedTaskInvitation(text, server)
    if (!parsed.ok) {
      const isElsewhere = parsed.reason === 'different-server'
      this.tell(isElsewhere ? 'sharedTask.invitationDifferentServer' : 'sharedTask.invalid')
      return null
    }
    const { sharedTaskId } = await api.join(parsed.invitation, sharedTaskAccountName(userName()))
    notifySharedTaskMembershipChanged()
    if (!isCurrent()) return null
    const task = await api.get(sharedTaskId)
    if (!isCurrent()) return null
    // Who left and was invited again is welcome again.
    clearDeviceAccessRevoked(sharedTaskHostPeer(sharedTaskId, task.hostDeviceId))
    const visible = await filterVisibleSharedTasks([task], { accountId, link, isCurrent, leave: api.leave })
    if (!isCurrent()) return null
    if (visible.length === 0) {
      this.tell('sharedTask.invitationUnavailable')
      return null
    }
    this.update({ justJoined: sharedTaskId })
    return sharedTaskId
  }

  /** A new invitation to the task on view. */
  invite = async (): Promise<string | null> => {
    const { share } = this.state.get()
    if (!share?.detail) return null
    const answer = await this.askHost(share.detail.hostDeviceId, {
      action: 'invite',
      sharedTaskId: share.detail.sharedTaskId,
    })
    const invitation = asRecord(answer)?.invitation
    return typeof invitation === 'string' ? invitation : null
  }

  closeTask = async (detail: SharedTaskDetail): Promise<void> => {
    await this.askHost(detail.hostDeviceId, { action: 'close', sharedTaskId: detail.sharedTaskId })
    notifySharedTaskMembershipChanged()
  }

  /** Ends all of them, one after the other; those that can't be ended stay. */
  closeAll = async (tasks: readonly VisibleSharedTask[], isCurrent: IsCurrent): Promise<void> => {
    const closed = new Set<string>()
    for (const { sharedTaskId } of tasks) {
      const isDone = await this.options.api.close(sharedTaskId).then(
        () => true,
        () => false,
      )
      if (!isCurrent()) return
      if (isDone) closed.add(sharedTaskId)
    }
    if (closed.size > 0) notifySharedTaskMembershipChanged()
    const failures = tasks.length - closed.size
    this.update({ owned: this.state.get().owned.filter(({ sharedTaskId }) => !closed.has(sharedTaskId)) })
    if (failures > 0) this.tell('sharedTask.closeFailedToast', { params: { count: failures } })
    else this.tell('sharedTask.closedToast', { params: { count: closed.size }, isGood: true })
  }

  leave = async (task: Pick<VisibleSharedTask, 'sharedTaskId' | 'hostDeviceId'>, isCurrent: IsCurrent) => {
    await this.options.api.leave(task.sharedTaskId)
    notifySharedTaskMembershipChanged()
    if (!isCurrent()) return
    forgetSharedTaskPeer(sharedTaskHostPeer(task.sharedTaskId, task.hostDeviceId), this.options.link)
    const joined = this.state.get().joined.filter(({ sharedTaskId }) => sharedTaskId !== task.sharedTaskId)
    this.update({ joined })
  }

  tell = (key: string, more?: Omit<Notice, 'key'>): void => this.update({ notice: { key, ...more } })

  // Reading

  private async read(isCurrent: IsCurrent): Promise<void> {
    const { view, api } = this.options
    switch (view.kind) {
      case 'lists':
        return this.readLists(isCurrent)
      case 'guest': {
        const detail = await api.get(view.sharedTaskId)
        if (!isCurrent()) return
        if (detail.status === 'closed') this.end(view.deviceId)
        else this.update({ ended: false, share: { available: true, detail } })
        return
      }
      case 'owner':
        return this.readOwnTask(view, isCurrent)
      case 'listed': {
        const { sessionId, hostDeviceId: deviceId, sharedTaskId } = await api.get(view.sharedTaskId)
        if (isCurrent()) await this.readOwnTask({ sessionId, deviceId, expectedSharedTaskId: sharedTaskId }, isCurrent)
      }
    }
  }

  private async readOwnTask(
    { sessionId, deviceId, expectedSharedTaskId: expected }: Omit<Extract<SharedTaskView, { kind: 'owner' }>, 'kind'>,
    isCurrent: IsCurrent,
  ): Promise<void> {
    const share = readShareState(await this.askHost(deviceId, { action: 'state', sessionId }))
    if (!isCurrent()) return
    const { detail } = share
    const isExpected =
      !expected || (detail?.sharedTaskId === expected && detail.sessionId === sessionId && detail.status === 'active')
    this.update(isExpected ? { ended: false, share } : { ended: true, share: null })
    if (isExpected) await this.readOwned(isCurrent).catch(() => undefined)
  }

  private async readVisible(isCurrent: IsCurrent): Promise<VisibleSharedTask[]> {
    const { api, link, accountId } = this.options
    const list = await api.list()
    if (!isCurrent()) return []
    this.sayWhetherWhole(list.authorityIncomplete !== true)
    return filterVisibleSharedTasks(list, { accountId, link, isCurrent, leave: api.leave })
  }
  /** A list with gaps must not look like one without tasks. */
  private sayWhetherWhole(isWhole: boolean): void {
    const { notice } = this.state.get()
    if (!isWhole && !notice) this.tell(GAPS)
    if (isWhole && notice?.key === GAPS) this.update({ notice: null })
  }
  private async readOwned(isCurrent: IsCurrent): Promise<void> {
    const tasks = await this.readVisible(isCurrent)
    if (isCurrent()) this.update({ owned: tasks.filter((task) => this.isOwn(task)) })
  }

  private async readLists(isCurrent: IsCurrent): Promise<void> {
    const { api, link } = this.options
    const tasks = await this.readVisible(isCurrent)
    if (!isCurrent()) return
    const owned = tasks.filter((task) => this.isOwn(task))
    this.update({ owned, joined: tasks.filter((task) => !this.isOwn(task)), listsLoaded: true })
    const guestCounts: Record<string, number> = {}
    for (const { sharedTaskId } of owned) {
      const detail = await api.get(sharedTaskId).catch(() => null)
      if (!isCurrent()) return
      if (detail) guestCounts[sharedTaskId] = detail.memberLabels.length
    }
    this.update({ guestCounts })
    const { devices } = await link.readDeviceList().catch(() => ({ devices: [] }))
    if (isCurrent() && devices.length > 0)
      this.update({ deviceNames: Object.fromEntries(devices.map(({ deviceId, name }) => [deviceId, name])) })
  }

  private isOwn = ({ ownerAccountId }: VisibleSharedTask) => ownerAccountId === this.options.accountId

  private async askHost(deviceId: string, request: { action: string; [field: string]: string }): Promise<unknown> {
    const { link } = this.options
    await link.openLink(deviceId)
    return link.invoke(deviceId, SHARED_TASK_HOST_CHANNEL, [request])
  }

  private fail(error: unknown, context: SharedTaskErrorContext): void {
    const { view } = this.options
    if (view.kind === 'guest' && isSharedTaskGone(error)) this.end(view.deviceId)
    else this.tell(sharedTaskErrorKey(error, context))
  }

  /** Of a task that has ended for a guest nothing stays on the phone. */
  private end(deviceId: string): void {
    if (isSharedTaskPeer(deviceId)) {
      markDeviceAccessRevoked(deviceId)
      this.options.link.closeLink(deviceId)
    }
    this.update({ ended: true })
  }

  private beginGeneration(): IsCurrent {
    this.generation++
    return this.captureGeneration()
  }
  private captureGeneration(): IsCurrent {
    const generation = this.generation
    return () => generation === this.generation && !this.isOver()
  }
  private isOver = () => this.isClosed || !this.options.isOwnerCurrent()
  private update(change: Partial<DeskState>): void {
    this.state.set((current) => ({ ...current, ...change }))
  }
}

function readShareState(answer: unknown): ShareState {
  const record = asRecord(answer)
  const detail = record?.detail ? readSharedTaskDetail(record.detail) : null
  return { available: record?.available === true, detail }
}
