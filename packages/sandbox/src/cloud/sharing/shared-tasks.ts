/*
 * Lets guests from other accounts work in a session on the owner's computer. The owner creates a
 * task and an invitation, people join with its token, and from then on `route` decides for each
 * frame whether it may pass between guest and host. Tasks, guests and invitations live in the
 * database, so each frame is judged by the rows as they are now. When a right ends, the row
 * changes first and the registered listeners then receive the closing frames. `route` and
 * `endLinks` only produce frames, and sending them is left to others.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import type { Clock } from 'tamber-shared/clock'
import { type DeviceLinkEnvelope, ROUTED_KINDS, type ScopeRole } from 'tamber-shared/envelope'
import { parseSharedTaskScope } from 'tamber-shared/routing-scopes'
import { SHARED_TASK_MAX_GUESTS } from 'tamber-shared/sharing/shared-task-snapshot'
import type { Member } from '../../relay/relay-link.ts'
import { invalidParams, notFound, Refusal } from '../../server/reply.ts'
import { type Routes, textField } from '../../server/router.ts'
import type { State } from '../../state.ts'
import type { Devices } from '../devices/devices.ts'
import type { CallerSource } from '../sign-in/identity.ts'

/**
 * Seven days, 604 800 000 ms, from the making of the invitation.
 */
const INVITATION_LIFETIME_MS = 7 * 86_400_000
/**
 * Bounds both the device ids shown for a guest and the devices told that a link has ended, since
 * both come from `deviceIdsOf`.
 */
const MAX_GUEST_DEVICES = 64
/**
 * What may travel from a guest to the host. Guests ask and the host answers, so 'invoke' stands
 * here and 'invoke-result' in the other set, while 'link-close' and 'push' may go both ways.
 */
const GUEST_KINDS = new Set(['link-open', 'link-close', 'invoke', 'push'])
const HOST_KINDS = new Set(['link-accept', 'link-close', 'invoke-result', 'push'])

/**
 * `revision` starts at 1 and rises when a guest joins, leaves or is removed, and when the task
 * closes. `closed` is 0 or 1, and a closed task keeps its row.
 */
interface Task {
  id: string
  session_id: string
  owner_id: string
  host_device_id: string
  title: string
  revision: number
  closed: number
}
/**
 * `id` is the member id that frames and answers carry. `name` is what the guest gave on joining,
 * not the name of the account.
 */
interface Guest {
  id: string
  task_id: string
  account_id: string
  name: string
  joined_at: number
}
export type Address = Pick<Member, 'accountId' | 'deviceId'>

export interface SharedTasks {
  routes: Routes
  /** Shares a session of a computer. A session that is shared already stays the same task. */
  create(host: Address, sessionId: string, title: string): { sharedTaskId: string; revision: number }
  invite(accountId: string, sharedTaskId: string): { sharedTaskId: string; invitation: string }
  /**
   * Closing a closed task does nothing, and neither raises the revision nor tells anybody again.
   */
  close(accountId: string, sharedTaskId: string): void
  /** The open task of a session, as the people in it see it. */
  ofSession(host: Address, sessionId: string): object | null
  nameOf(accountId: string): string
  /**
   * True for the owner and the guests, and also after the task has closed, unlike `membership`.
   */
  takesPart(accountId: string, sharedTaskId: string): boolean
  /** As a guest of an open task. */
  membership(accountId: string, sharedTaskId: string): { memberId: string; hostDeviceId: string } | null
  /**
   * A string in place of the object is the code of the refusal.
   */
  route(sender: Member, envelope: DeviceLinkEnvelope): { to: Address; envelope: DeviceLinkEnvelope } | string
  /** Told each frame that ends a link because its right has ended. */
  onRevoked(listener: (to: Address, envelope: Omit<DeviceLinkEnvelope, 'v'>) => void): void
}

/**
 * An invitation has no mark for being used: several people may join with one token until it
 * expires, the task closes or its places are taken. UNIQUE keeps an account from being a guest of
 * a task twice.
 */
const MIGRATIONS = [
  `CREATE TABLE shared_tasks (
     id TEXT PRIMARY KEY, session_id TEXT NOT NULL, owner_id TEXT NOT NULL, host_device_id TEXT NOT NULL,
     title TEXT NOT NULL, revision INTEGER NOT NULL, closed INTEGER NOT NULL) STRICT;
   CREATE TABLE shared_task_guests (
     id TEXT PRIMARY KEY, task_id TEXT NOT NULL, account_id TEXT NOT NULL, name TEXT NOT NULL, joined_at INTEGER NOT NULL,
     UNIQUE (task_id, account_id)) STRICT;
   CREATE TABLE shared_task_invitations (
     token TEXT PRIMARY KEY, task_id TEXT NOT NULL, expires_at INTEGER NOT NULL) STRICT`,
]

/** Who the people are between whom tasks are shared. */
export interface SharingPeople extends CallerSource {
  clock: Clock
  displayName(accountId: string): string | undefined
}

export function createSharedTasks(state: State, identity: SharingPeople, devices: Devices): SharedTasks {
  state.migrate('shared-tasks', MIGRATIONS)
  const { clock } = identity
  // Kept in memory for as long as this object lives. There is no way to take a listener off again.
  const revokedListeners: Parameters<SharedTasks['onRevoked']>[0][] = []

  const guestsOf = (taskId: string) =>
    state.all<Guest>('SELECT * FROM shared_task_guests WHERE task_id = ? ORDER BY joined_at', taskId)
  const find = (taskId = '') => state.get<Task>('SELECT * FROM shared_tasks WHERE id = ?', taskId)
  const takesPart = (accountId: string, taskId: string) =>
    find(taskId)?.owner_id === accountId || guestsOf(taskId).some((guest) => guest.account_id === accountId)
  // A missing task and one the account has no part in get the same answer, so an id tells an
  // outsider nothing. Closed tasks pass, because their people may still read them.
  const known = (accountId: string, taskId = '') => {
    const task = find(taskId)
    if (!task || !takesPart(accountId, taskId)) throw notFound('This shared task is not known')
    return task
  }
  // Goes through `known` first: an outsider hears that there is no such task, and only a guest,
  // who knows of it anyway, gets the 403.
  const owned = (accountId: string, taskId = '') => {
    const task = known(accountId, taskId)
    if (task.owner_id !== accountId) throw new Refusal(403, 'PERMISSION_DENIED', 'Only the owner may do this')
    return task
  }
  // Separate from `known`, so that each route chooses whether a closed task will do.
  const open = (task: Task) => {
    if (task.closed) throw notFound('This shared task has ended')
    return task
  }
  // Adds in the database and not to a value read before, so no stale `task` object can set the
  // number back.
  const raiseRevision = (taskId: string) =>
    void state.run('UPDATE shared_tasks SET revision = revision + 1 WHERE id = ?', taskId)

  const summary = (task: Task) => ({
    sharedTaskId: task.id,
    sessionId: task.session_id,
    ownerAccountId: task.owner_id,
    hostDeviceId: task.host_device_id,
    title: task.title,
    revision: task.revision,
  })
  const detail = (task: Task) => ({
    ...summary(task),
    status: task.closed ? 'closed' : 'active',
    guests: guestsOf(task.id).map((guest) => ({
      memberId: guest.id,
      accountId: guest.account_id,
      version: 1,
      deviceIds: deviceIdsOf(guest.account_id),
      displayName: guest.name,
      joinedAt: guest.joined_at,
    })),
  })
  const deviceIdsOf = (accountId: string) =>
    devices
      .list(accountId)
      .slice(0, MAX_GUEST_DEVICES)
      .map((device) => device.deviceId)

  // The row goes first, so `route` already refuses the guest when the closing frames go out.
  // `endLinks` needs the `guest` object read beforehand, as the table no longer has it.
  function removeGuest(task: Task, guest: Guest): void {
    state.run('DELETE FROM shared_task_guests WHERE id = ?', guest.id)
    raiseRevision(task.id)
    endLinks(task, guest)
  }
  /** Both ends forget the link at once, instead of finding out with their next frame. */
  function endLinks(task: Task, guest: Guest): void {
    const host: ScopeRole = { role: 'host' }
    const member: ScopeRole = { role: 'guest', memberId: guest.id }
    const owner = { accountId: task.owner_id, deviceId: task.host_device_id }
    // Builds one closing frame as if the other end had sent it: `src` is the device of the far
    // side, and `source` its role.
    const tell = (to: Address, src: string, target: ScopeRole, source: ScopeRole) => {
      const sharedTask = { sharedTaskId: task.id, target, source }
      const frame = { kind: 'link-close' as const, src, dst: to.deviceId, payload: { reason: 'revoked' }, sharedTask }
      for (const listener of revokedListeners) listener(to, frame)
    }
    // Two frames per device of the guest, one to each end. A guest with two devices makes four:
    // one to each of them from the host, and two to the host, each naming one device as `src`.
    for (const deviceId of deviceIdsOf(guest.account_id)) {
      tell({ accountId: guest.account_id, deviceId }, owner.deviceId, member, host)
      tell(owner, deviceId, host, member)
    }
  }

  // Held in a constant so that the routes can call `create`, `invite` and `close` on it and keep
  // to the same checks.
  const sharedTasks: SharedTasks = {
    takesPart,
    // Null for an unknown or closed task, and for the owner too, who has no row among the guests.
    membership(accountId, sharedTaskId) {
      const task = find(sharedTaskId)
      const guest = guestsOf(sharedTaskId).find((candidate) => candidate.account_id === accountId)
      return task && !task.closed && guest ? { memberId: guest.id, hostDeviceId: task.host_device_id } : null
    },
    nameOf: (accountId) => identity.displayName(accountId) ?? accountId,
    onRevoked: (listener) => void revokedListeners.push(listener),

    // Looks among open tasks alone. A session shared already keeps its task and its old title,
    // whatever `title` says now, while a session whose task was closed gets a new task with a new
    // id.
    create({ accountId, deviceId }, sessionId, title) {
      const sql =
        'SELECT * FROM shared_tasks WHERE owner_id = ? AND host_device_id = ? AND session_id = ? AND closed = 0'
      const existing = state.get<Task>(sql, accountId, deviceId, sessionId)
      if (existing) return { sharedTaskId: existing.id, revision: existing.revision }
      const id = randomUUID()
      state.run('INSERT INTO shared_tasks VALUES (?, ?, ?, ?, ?, 1, 0)', id, sessionId, accountId, deviceId, title)
      return { sharedTaskId: id, revision: 1 }
    },
    // Each call makes another token, and the earlier ones keep working until their own time is up.
    invite(accountId, sharedTaskId) {
      const { id } = open(owned(accountId, sharedTaskId))
      const invitation = randomBytes(32).toString('base64url')
      const expiresAt = clock.now() + INVITATION_LIFETIME_MS
      state.run('INSERT INTO shared_task_invitations VALUES (?, ?, ?)', invitation, id, expiresAt)
      return { sharedTaskId: id, invitation }
    },
    // Marks the task closed before telling anyone, so frames sent in reply are refused already.
    // The guests keep their rows, which is how they can still read that the task is closed.
    close(accountId, sharedTaskId) {
      const task = owned(accountId, sharedTaskId)
      if (task.closed) return
      state.run('UPDATE shared_tasks SET closed = 1, revision = revision + 1 WHERE id = ?', task.id)
      for (const guest of guestsOf(task.id)) endLinks(task, guest)
    },
    ofSession({ accountId, deviceId }, sessionId) {
      const sql =
        'SELECT * FROM shared_tasks WHERE owner_id = ? AND host_device_id = ? AND session_id = ? AND closed = 0'
      const task = state.get<Task>(sql, accountId, deviceId, sessionId)
      return task ? detail(task) : null
    },

    // Judges one frame by its scope, its sender and the rows of the task. The target role in the
    // scope selects the direction, and the sender must then hold the opposite role. Each failure
    // gives the same 'FORBIDDEN', whether the task is unknown, closed or not the sender's.
    route(sender, envelope) {
      const { dst = '', kind } = envelope
      const scope = parseSharedTaskScope(envelope.sharedTask, false)
      const task = find(scope?.sharedTaskId)
      // A frame that also carries a provider share is refused, so no frame passes under two kinds
      // of right at once.
      if (!scope || !task || task.closed || envelope.providerShare || !ROUTED_KINDS.has(kind)) return 'FORBIDDEN'
      const guests = guestsOf(task.id)
      // Account and device must both match: another computer of the owner is not the host of this
      // task.
      const isHost = sender.accountId === task.owner_id && sender.deviceId === task.host_device_id
      const self = guests.find((guest) => guest.account_id === sender.accountId)
      // `src` and `source` come after the spreads, so they replace whatever the sender wrote
      // there. The receiver can rely on them to tell who is speaking.
      const deliver = (accountId: string, source: ScopeRole) => ({
        to: { accountId, deviceId: dst },
        envelope: { ...envelope, src: sender.deviceId, sharedTask: { ...scope, source } },
      })
      // From a guest to the host. The frame must name the task's own computer, so a guest reaches
      // no other device of the owner. An 'invoke' passes here, an 'invoke-result' does not.
      if (scope.target.role === 'host')
        return self && GUEST_KINDS.has(kind) && dst === task.host_device_id
          ? deliver(task.owner_id, { role: 'guest', memberId: self.id })
          : 'FORBIDDEN'
      // From the host to one guest. The member id must belong to this task, and its row supplies
      // the account to deliver to.
      const { memberId } = scope.target
      const target = guests.find((guest) => guest.id === memberId)
      return isHost && target && HOST_KINDS.has(kind) ? deliver(target.account_id, { role: 'host' }) : 'FORBIDDEN'
    },

    routes: {
      'GET /api/device-link/shared-tasks': (request) => {
        const { account } = identity.caller(request)
        // `?1` stands twice but is bound once, so one account id finds both the tasks a person
        // owns and those they joined.
        const sql = `SELECT * FROM shared_tasks WHERE closed = 0 AND
          (owner_id = ?1 OR id IN (SELECT task_id FROM shared_task_guests WHERE account_id = ?1)) ORDER BY rowid`
        return { sharedTasks: state.all<Task>(sql, account.id).map(summary) }
      },
      'POST /api/device-link/shared-tasks': (request) => {
        const { account, deviceId } = identity.caller(request)
        const title = textField(request.body, 'title', 128)
        return sharedTasks.create({ accountId: account.id, deviceId }, textField(request.body, 'sessionId', 128), title)
      },
      'POST /api/device-link/shared-tasks/join': (request) => {
        // The order of the checks decides the answer. An ended task and a late invitation are
        // refused even for a guest who is in already. An existing guest is recognised before the
        // places are counted, so joining again works in a full task and returns the same member id
        // with `created` false.
        const { account } = identity.caller(request)
        const sql = 'SELECT * FROM shared_task_invitations WHERE token = ?'
        const token = textField(request.body, 'invitation', 43)
        const invitation = state.get<{ task_id: string; expires_at: number }>(sql, token)
        const task = find(invitation?.task_id)
        const name = textField(request.body, 'displayName', 32)
        if (!invitation || !task) throw notFound('This invitation is not known')
        open(task)
        if (invitation.expires_at <= clock.now()) throw new Refusal(403, 'PERMISSION_DENIED', 'Ask for a new link')
        if (task.owner_id === account.id) throw new Refusal(409, 'SHARED_TASK_SELF_JOIN', 'This task is your own')
        const guests = guestsOf(task.id)
        const existing = guests.find((guest) => guest.account_id === account.id)
        const answer = { sharedTaskId: task.id, status: 'joined', created: !existing }
        if (existing) return { ...answer, memberId: existing.id }
        // Counts guests alone. The owner has no row and takes no place.
        if (guests.length >= SHARED_TASK_MAX_GUESTS)
          throw new Refusal(409, 'SHARED_TASK_GUEST_LIMIT', 'The task is full')
        const memberId = randomUUID()
        state.run(
          'INSERT INTO shared_task_guests VALUES (?, ?, ?, ?, ?)',
          memberId,
          task.id,
          account.id,
          name,
          clock.now(),
        )
        raiseRevision(task.id)
        return { ...answer, memberId }
      },
      'GET /api/device-link/shared-tasks/:id': (request) =>
        detail(known(identity.caller(request).account.id, request.params.id)),
      'POST /api/device-link/shared-tasks/:id/invites': (request) =>
        sharedTasks.invite(identity.caller(request).account.id, request.params.id ?? ''),
      'POST /api/device-link/shared-tasks/:id/close': (request) => {
        sharedTasks.close(identity.caller(request).account.id, request.params.id ?? '')
        return { sharedTaskId: request.params.id, status: 'closed' }
      },
      'POST /api/device-link/shared-tasks/:id/leave': (request) => {
        const { account } = identity.caller(request)
        // Uses `known` and not `open`, so a guest may also leave a task that has closed.
        const task = known(account.id, request.params.id)
        const guest = guestsOf(task.id).find((candidate) => candidate.account_id === account.id)
        // The owner gets past `known` but has no guest row, since joining one's own task is
        // refused.
        if (!guest) throw invalidParams('The owner closes a task instead')
        removeGuest(task, guest)
        return { memberId: guest.id, status: 'left' }
      },
      'POST /api/device-link/shared-tasks/:id/members/:member/remove': (request) => {
        const task = owned(identity.caller(request).account.id, request.params.id)
        // Searched among the guests of this task, so a member id from another task is not found,
        // even if the same person owns both.
        const guest = guestsOf(task.id).find((candidate) => candidate.id === request.params.member)
        if (!guest) throw notFound('This guest is not known')
        removeGuest(task, guest)
        return { memberId: guest.id, status: 'removed' }
      },
    },
  }
  return sharedTasks
}
