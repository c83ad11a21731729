export const WORKTREE_DIR = '/.zephyn/worktrees/'

/** A path with "/" only. A worktree groups under its repository. */
export function collapseWorktreeDirForGrouping(path: string): string {
  const at = path.indexOf(WORKTREE_DIR)
  return at > 0 ? path.slice(0, at) : path
}
export function sessionProjectDirectory(session: {
  workspaceKind?: unknown
  projectDir?: string | null
  workingDir?: string | null
}): string | null {
  return session.workspaceKind === 'dialogue' ? null : session.projectDir || session.workingDir || null
}
