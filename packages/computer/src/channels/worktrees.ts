/*
 * Makes and removes git worktrees for tasks and remembers them in the store by recovery key. A key
 * is either unknown, begun, made or called off, and that state decides what a repeated or late
 * request does. Creating and taking back share one queue, so each sees the finished result of the
 * one before. Questions about folders and branches only run git and do not wait in that queue.
 */
import { HOST } from 'tamber-shared/channels'
import { WORKTREE_DIR } from 'tamber-shared/project-dirs'
import { join } from '../paths.ts'
import { Refusal } from '../refusal.ts'
import { utf8Text } from '../utf8-text.ts'
import { type Fields, fields, text } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

interface Worktree {
  sessionId: string
  name: string
  path: string
  baseRepo: string
  branch: string
  sourceBranch: string
  createdAt: string
  recoveryKey: string
  /** Missing when this computer was switched off while git was at work. */
  isMade?: true
}
/** By recovery key; null for one that was called off, perhaps before it was asked for. */
type Worktrees = Record<string, Worktree | null>

/** Worktrees that git makes for tasks, each in its repository's own folder for them. */
export const worktreeChannels: ChannelGroup = ({ store, files, options }) => {
  const { git } = options
  const known = () => store.value<Worktrees>('worktrees', {})
  // Undefined makes the key count as never used, while null marks it as called off for good.
  const keep = (recoveryKey: string, worktree: Worktree | null | undefined) =>
    store.setValue('worktrees', { ...known(), [recoveryKey]: worktree })

  /** One after the other: a call that takes a worktree back must not overtake the one that makes it. */
  let last: Promise<unknown> = Promise.resolve()
  const inTurn = <Result>(work: () => Promise<Result>): Promise<Result> => {
    // The caller gets this promise with its failure. Only the copy kept in last swallows it, as
    // otherwise one failed call would make all later ones fail too.
    const result = last.then(work)
    last = result.catch(() => undefined)
    return result
  }
  // Null means that git is missing or has failed; an empty string is a success without output, so
  // callers that need the difference compare with null.
  const say = async (cwd: string, ...args: string[]) => {
    const answer = await git?.(args, cwd)
    return answer?.failed === false ? answer.output.trim() : null
  }

  async function create(request: Fields) {
    const recoveryKey = text(request.recoveryKey, 'recoveryKey', 256)
    const sessionId = text(request.sessionId, 'sessionId', 256)
    const name = text(request.name, 'name', 100)
    const sourceBranch = text(request.sourceBranch, 'sourceBranch', 500)
    // These refusals are returned as answers and not thrown, so the phone gets a kind it can tell
    // apart.
    const refuse = (kind: string, message: string, rawStderr?: string) => ({
      ok: false,
      error: { kind, message, ...(rawStderr && { rawStderr }) },
    })
    // The name becomes both a folder and a branch: "fix-1" passes, "a/b" and ".." do not. Git
    // would read a source branch with a leading dash as an option.
    if (!/^[\w.-]+$/.test(name) || name.startsWith('.') || sourceBranch.startsWith('-'))
      return refuse('invalid-name', 'This name cannot be used for a worktree')
    const made = known()[recoveryKey]
    // A repeated request gets the worktree that is already there, and git is not run again.
    if (made?.isMade) return { ok: true, meta: made }
    if (made === null) return refuse('cancelled', 'This worktree was called off')
    const baseRepo = text(request.baseRepo, 'baseRepo')
    const repo = await files.inside(baseRepo)
    const path = join(repo, WORKTREE_DIR, name)
    await hideFromGit(repo)
    // A record without isMade is left from an attempt that was cut short. Its branch may exist
    // already, and git would then refuse to create it again.
    if (made) await remove(made)
    const meta = {
      ...{ sessionId, name, path, baseRepo, branch: name, sourceBranch },
      createdAt: store.time(),
      recoveryKey,
    }
    // Written before git starts, so an interruption leaves a record by which the next attempt can
    // clear up.
    keep(recoveryKey, meta)
    const answer = await git?.(['worktree', 'add', '-b', name, path, sourceBranch], repo)
    // Also true when there is no git at all and the answer is undefined.
    if (answer?.failed !== false) {
      // Undefined and not null, so the same key may be tried again after a failure.
      keep(recoveryKey, undefined)
      const output = answer?.output ?? 'git is not installed'
      // Picks the first line that git marks as an error: "fatal: invalid reference: x" becomes
      // "invalid reference: x". Without such a line the whole output is the reason.
      const reason = /^(?:fatal|error): (.*)$/m.exec(output)?.[1] ?? output
      return refuse('git-refused', reason, output)
    }
    const worktree = { ...meta, isMade: true as const }
    keep(recoveryKey, worktree)
    return { ok: true, meta: worktree }
  }

  /** True when its branch is gone too. */
  async function remove({ baseRepo, path, branch }: Worktree): Promise<boolean> {
    // The worktree goes first, because git will not delete a branch that is checked out in one. A
    // failure here is passed over, as the folder may never have been made.
    await say(baseRepo, 'worktree', 'remove', '--force', path)
    return (await say(baseRepo, 'branch', '-D', branch)) !== null
  }

  async function takeBack(request: Fields) {
    const sessionId = text(request.sessionId, 'sessionId', 256)
    const byPath = Object.values(known()).find((worktree) => worktree?.path === request.path)
    // A given key wins over the path, which only helps when the phone sends none.
    const recoveryKey = request.recoveryKey ? text(request.recoveryKey, 'recoveryKey', 256) : byPath?.recoveryKey
    if (!recoveryKey) return { discarded: true }
    const worktree = known()[recoveryKey]
    const session = store.session(sessionId)
    // Deleted tasks do not count, so their worktrees can be taken back.
    if (worktree && session && session.status !== 'deleted' && session.workingDir === worktree.path)
      throw new Refusal('PRECONDITION_FAILED', 'A task works in this worktree')
    if (!worktree) {
      // Remembered although nothing was there, so a create that arrives later under this key is
      // answered as cancelled.
      keep(recoveryKey, null)
      return { discarded: true }
    }
    const branchDeleted = await remove(worktree)
    keep(recoveryKey, null)
    return { discarded: true, branchDeleted }
  }

  /** Else agents would commit the worktrees of others. */
  async function hideFromGit(repo: string): Promise<void> {
    // The common directory is shared by all worktrees of a repository, so one entry serves them
    // all.
    const folder = await say(repo, 'rev-parse', '--path-format=absolute', '--git-common-dir')
    if (!folder) return
    const file = join(folder, 'info', 'exclude')
    const lines = await files.disk.read(file).then(utf8Text, () => '')
    // Added only if no line matches exactly. The leading newline keeps it apart from a last line
    // that has no end of its own.
    if (!lines.split('\n').includes('.zephyn/')) await files.disk.append(file, '\n.zephyn/\n')
  }

  return [
    serve(HOST.worktree.detectCwd, async ([workingDir]) => {
      const folder = await files.inside(text(workingDir, 'workingDir'))
      const gitInstalled = (await say(files.root, '--version')) !== null
      const repoRoot = await say(folder, 'rev-parse', '--show-toplevel')
      // Whoever runs the sandbox may keep it inside a repository of their own.
      const isGitRepo = repoRoot !== null && (await files.inside(repoRoot).catch(() => null)) !== null
      const found = { supportsRecoveryKeyDiscard: git !== undefined, gitInstalled, isGitRepo }
      if (!isGitRepo) return { ...found, isInsideWorktree: false }
      // In the main checkout both directories are the same; a linked worktree has its own below
      // the common one.
      const isInsideWorktree =
        (await say(folder, 'rev-parse', '--absolute-git-dir')) !==
        (await say(folder, 'rev-parse', '--path-format=absolute', '--git-common-dir'))
      // Fails when HEAD is detached, and the answer then has no current branch.
      const currentBranch = await say(folder, 'symbolic-ref', '--short', 'HEAD')
      return { ...found, isInsideWorktree, repoRoot, ...(currentBranch && { currentBranch }) }
    }),
    serve(HOST.worktree.listBranches, async ([baseRepo]) => {
      const repo = await files.inside(text(baseRepo, 'baseRepo'))
      // Local branches only, the one with the latest commit first; if git fails, the list is
      // empty.
      const listed = await say(repo, 'for-each-ref', '--format=%(refname:short)', '--sort=-committerdate', 'refs/heads')
      return { branches: listed?.split('\n').filter(Boolean) ?? [] }
    }),
    serve(HOST.worktree.create, ([request]) => inTurn(() => create(fields(request)))),
    serve('worktree:discard-precreated', ([request]) => inTurn(() => takeBack(fields(request)))),
    serve('worktree:cancel-precreated', ([request]) => inTurn(() => takeBack(fields(request)))),
  ]
}
