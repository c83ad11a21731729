/*
 * Derives short display texts from a session record: its role in a team, its worktree and its
 * workspace. Each reads loosely typed fields through the shared readers; the role and worktree
 * labels give null when there is nothing to show, while the workspace title always has a text.
 */
import type { OpenRecord } from 'tamber-shared/records'
import { basenameRemotePath } from 'tamber-shared/remote-path'
import { readName } from '@/lib/read-record'
import { appTexts, presentationText, type TextSource } from '../presentation-text'

/** The session's part in a team of agents. */
export function sessionCollaborationLabel(session: OpenRecord, localizer: TextSource = appTexts): string | null {
  const role = readName(session.brumeRole)
  const text = (key: string, fallback: string, values?: Record<string, unknown>) =>
    presentationText(localizer, `session.presentation.collaboration.${key}`, fallback, values)
  if (role === 'lead') return text('labelLead', '协作 Lead')
  if (role === 'worker') return text('labelWorker', '协作 Worker')
  // Unknown roles appear under their own trimmed name, and a blank one gives no label.
  const other = role?.trim()
  return other ? text('labelRole', `协作 ${other}`, { role: other }) : null
}

export function sessionWorktreeInfo(session: OpenRecord): { path: string; name: string } | null {
  const path = readName(session.worktreePath)?.trim()
  // A path whose basename comes out empty is shown whole.
  return path ? { path, name: basenameRemotePath(path) || path } : null
}
export function sessionWorktreeLabel(session: OpenRecord): string | null {
  const worktree = sessionWorktreeInfo(session)
  return worktree && `Worktree ${worktree.name}`
}

export function sessionWorkspaceTitle(session: OpenRecord): string {
  const workingDir = readName(session.workingDir)
  return workingDir ? basenameRemotePath(workingDir) || workingDir : 'Dialogue'
}
