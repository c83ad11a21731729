import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { RunGit } from 'computer/types'
import { WORKTREE_DIR } from 'tamber-shared/project-dirs'
import { seededRandom } from 'tamber-shared/seeded-random'
import { createMobileTamberTransport } from '@/device-link/provider/host-transport'
import { errorCode } from '@/lib/coded-error'
import { NOTHING_ATTACHED } from '../../composer/attachments/claimed-attachments'
import { textComposerDocument } from '../../composer/document/composer-document'
import { COMPUTER, type Phone, type World } from '../../outbox/testing/outbox-world'
import { type CreationRecord, findNewSessionEditDraft, isUnmadeCreation } from '../creation/creation-records'
import { persistNewSessionCreationDraft } from '../creation/submit-draft'
import type { NewSessionDraft } from '../draft/new-session-draft'
import { isExactRemoteSessionClaimed, recoverPendingPrecreatedWorktrees } from '../worktrees/worktree-recovery'

/** As much of git as worktrees need, without its seconds. */
export const quickGit: RunGit = async (args, cwd) => {
  const [command, action] = args
  const path = args.find((arg) => arg.includes(WORKTREE_DIR)) ?? ''
  if (command !== 'worktree') return { failed: false, output: cwd }
  if (action === 'add' && existsSync(path)) return { failed: true, output: 'fatal: already exists' }
  if (action === 'add') mkdirSync(path, { recursive: true })
  else rmSync(path, { recursive: true, force: true })
  return { failed: false, output: '' }
}

const DRAFT: NewSessionDraft = {
  ...{ firstMessage: '', workspaceKind: 'project', workingDir: '', agentKind: 'claude-code' },
  ...{ model: 'sonnet-5', providerId: 'anthropic', effort: 'low', permissionMode: 'default', fastMode: false },
}

export interface CreationOutcome {
  /** The first messages of all tasks, each task once. */
  begun: (string | undefined)[][]
  wanted: string[]
  /** The user deleted the task while it was being made; it may have begun all the same. */
  isDeleted: boolean
  /** Worktrees in which no task works. */
  orphans: string[]
  left: string[]
}

/**
 * A seed is a history: a task is begun, perhaps in a worktree, over a relay that loses, repeats, delays and cuts, while
 * the phone dies at any of its writes and the computer's program is killed. What comes back as a draft is sent again,
 * until the task has begun. Now and then the user deletes it before it has.
 */
export async function beginTask(world: World, seed: number): Promise<CreationOutcome> {
  const random = seededRandom(seed)
  const chance = (probability: number) => random() < probability
  const upTo = (count: number) => Math.floor(random() * count)
  const text = `Please fail ${seed}`
  world.forgetPhone()
  const repo = join(world.folder, `repo-${seed}`)
  mkdirSync(repo)
  const hasWorktree = chance(0.5)
  const worktree = hasWorktree ? { worktree: { baseRepo: repo, sourceBranch: 'main' } } : {}

  const bad = random() * 0.3
  for (const kind of ['drop', 'repeat', 'delay', 'reorder'] as const)
    if (chance(0.5)) world.faults.add({ do: kind, chance: bad * random(), seed: upTo(1e9), ms: 20 + upTo(3_000) })
  if (chance(0.4)) world.faults.add({ do: 'drop', from: COMPUTER, times: 5 + upTo(60) })

  const death = () => (chance(0.7) ? { atWrite: 1 + upTo(12), after: chance(0.5) } : null)
  let phone: Phone = world.startPhone(death())
  let isWritten = false
  let isDeleted = false

  const send = async (recovering: CreationRecord | null) => {
    const { outbox, creations, runtime } = phone
    const { invoke, openLink } = runtime.operations
    // Something is changed now and then, as people do with a text that came back.
    const effort = recovering && chance(0.3) ? 'high' : 'low'
    const order = {
      ...{ deviceId: COMPUTER, deviceName: 'Desk', planMode: false, scope: 'new' },
      ...{ attachments: NOTHING_ATTACHED, recovering },
      ...{ draft: { ...DRAFT, workingDir: repo, effort }, document: textComposerDocument(text), ...worktree },
    }
    const record = await persistNewSessionCreationDraft(order, outbox)
    isWritten = true
    const transport = createMobileTamberTransport({ deviceId: COMPUTER, invoke, isCurrent: () => phone.isAlive })
    void creations.startNewSessionCreation(record, { openLink, transport })
  }
  /** Its session was found in that moment: the text is on its way there, and the screen says so. */
  const trySending = (recovering: CreationRecord | null) =>
    send(recovering).catch((error) => {
      if (errorCode(error) !== 'OUTBOX_STALE_WRITE') throw error
    })
  /** What a user does who wants this task: look whether the text is back, and send it again. */
  const goOn = async () => {
    if (!phone.isAlive) {
      await world.pass(upTo(2_000))
      phone = world.startPhone(death())
    }
    await phone.outbox.ready().catch(() => undefined)
    const draft = findNewSessionEditDraft(phone.outbox, {})
    const isHeld = phone.outbox.getSnapshot().some((record) => record.item.text === text)
    isWritten ||= isHeld
    if (isDeleted) await deleteTask()
    else if (draft) void trySending(draft)
    // Nothing was accepted: the text still stands in the composer.
    else if (!isWritten && !isHeld) void trySending(null)
    if (draft) phone.creations.dismissNewSessionCreation(draft.item.sessionId)
    await world.pass(25)
  }
  const deleteTask = async () => {
    const record = phone.outbox.getSnapshot().findLast(isUnmadeCreation)
    if (!record) return
    isDeleted = true
    void phone.creations.giveUpNewSession(record.item.sessionId).catch(() => undefined)
    await world.pass(25)
  }
  const clearWorktrees = () => {
    const { invoke, openLink } = phone.runtime.operations
    return recoverPendingPrecreatedWorktrees(phone.owner.accountId, {
      ...{ ledger: phone.ledger, openLink, clock: world.clock, isCurrent: () => phone.isAlive },
      isSessionClaimed: (deviceId, id) =>
        isExactRemoteSessionClaimed(id, (sessionId) => invoke(deviceId, 'local-db:sessions:get', [sessionId])),
      cancelPrecreated: (deviceId, asked) => invoke(deviceId, 'worktree:cancel-precreated', [asked]),
      shouldDefer: ({ sessionId }) => phone.creations.isUndecided(sessionId),
    })
  }

  for (let step = 0; step < 3 + upTo(5); step++) {
    await goOn()
    const event = random()
    if (event < 0.2) world.cut()
    else if (event < 0.3) await world.restartHost(upTo(3_000))
    else if (event < 0.4) phone.kill()
    else if (event < 0.5) void clearWorktrees().catch(() => undefined)
    else if (event < 0.55) await deleteTask()
    await world.pass(upTo(chance(0.3) ? 30_000 : 1_000))
  }

  // Everything heals, and the user sees it through.
  world.faults.clear()
  if (phone.isAlive) phone.kill()
  phone = world.startPhone()
  await world.until(() => phone.runtime.state.published.get().status === 'online')
  for (let tries = 0; tries < 20 && !(isWritten && phone.outbox.getSnapshot().length === 0); tries++) {
    await goOn()
    await world.pass(2_000)
    const isWaiting = () => phone.outbox.getSnapshot().some((record) => !record.suspended || record.cancelRequested)
    await world.until(() => !isWaiting(), 200_000)
  }
  // As the app does when a computer comes back: this one may need a moment yet.
  for (let runs = 0; runs < 3; runs++) {
    void clearWorktrees()
    await world.pass(10_000)
  }
  const left = phone.outbox
    .getSnapshot()
    .map(({ state, error, creation, item, cancelRequested }) =>
      JSON.stringify({ state, error, creation: { ...creation, draft: 0 }, id: item.sessionId, cancelRequested }),
    )
  phone.kill()
  await world.pass(100)

  const tasks = world.record.sessions().filter(({ workingDir }) => String(workingDir).startsWith(repo))
  const made = join(repo, WORKTREE_DIR)
  return {
    begun: tasks.map(({ id }) =>
      world.record
        .messages(id)
        .filter(({ role }) => role === 'user')
        .map(({ content }) => textIn(content)),
    ),
    wanted: [text],
    isDeleted,
    orphans: (existsSync(made) ? readdirSync(made) : []).filter(
      (name) => !tasks.some(({ workingDir }) => workingDir === join(made, name)),
    ),
    left,
  }
}

const textIn = (content: unknown): string | undefined =>
  typeof content === 'string' ? content : (content as { text?: string } | null)?.text
