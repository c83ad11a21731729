import type { AgentKind } from 'tamber-shared/agent-kind'
import { rowAgentKind } from 'tamber-shared/agent-kind'
import type { FastMode, PermissionMode } from 'tamber-shared/channels'
import { i18n } from '@/i18n/i18n'
import { DEFAULT_DRAFT_SESSION_TITLE, deriveOptimisticSessionTitle } from '@/labels/tasks/draft-session-title'
import { asRecord, readName } from '@/lib/read-record'
import type { MobileAttachment } from '../../outbox/attachments/attachment-record'
import type { RemoteSession } from '../../store/remote-session'
import type { BrumeWorkerForm } from '../../team/actions/worker-fields'

/** All that is chosen for a task before its computer knows of it. Stored with its first message. */
export interface NewSessionDraft {
  firstMessage: string
  /** A dialogue works in a folder that the computer picks. */
  workspaceKind: 'project' | 'dialogue'
  workingDir: string
  extraDirs?: string[]
  agentKind: AgentKind
  model: string
  providerId: string | null
  effort: string
  permissionMode: PermissionMode
  fastMode: FastMode
  /** Where the agent runs, if not on the task's own computer. */
  agentDeviceId?: string
  /** The first agent of the team that the task begins with. */
  team?: BrumeWorkerForm
}

/** Why the draft cannot become a task yet; null when it can. */
export function validateNewSessionDraft(
  { workspaceKind, workingDir, model, firstMessage }: NewSessionDraft,
  { attachmentCount = 0 }: { attachmentCount?: number } = {},
): string | null {
  if (workspaceKind === 'project' && !workingDir.trim()) return i18n.t('session.new.enterProjectPath')
  if (!model.trim()) return i18n.t('session.new.enterModel')
  if (firstMessage.trim() || attachmentCount >= 1) return null
  return i18n.t('session.new.enterFirstMessageOrAttachment')
}

export function buildRemoteCreateSessionOptions(draft: NewSessionDraft): Record<string, unknown> {
  const { agentKind, workspaceKind, model, permissionMode, fastMode, agentDeviceId, extraDirs = [] } = draft
  const effort = draft.effort.trim()
  const providerId = draft.providerId?.trim()
  const isProject = workspaceKind === 'project'
  return {
    agentKind,
    workspaceKind,
    model: model.trim(),
    permissionMode,
    fastMode,
    ...(effort && { effort }),
    ...(providerId && { providerId }),
    ...(agentDeviceId && { agentDeviceId }),
    ...(isProject && { workingDir: draft.workingDir.trim() }),
    ...(isProject && extraDirs.length > 0 && { extraDirs }),
  }
}

/** The session that a computer says it has made; null when it names none. */
export function normalizeCreateSessionResult(value: unknown): { sessionId: string; workDir?: string } | null {
  const answer = asRecord(value)
  const sessionId = readName(answer?.sessionId)
  const workDir = readName(answer?.workDir)
  return sessionId ? { sessionId, ...(workDir && { workDir }) } : null
}

/** The new task as the phone lists it until its computer does. */
export function sessionFromCreateResult(
  { sessionId, workDir }: { sessionId: string; workDir?: string },
  draft: NewSessionDraft & {
    attachments?: readonly Pick<MobileAttachment, 'path' | 'name' | 'originalName' | 'category'>[]
  },
  instant: Date = new Date(),
): RemoteSession {
  const { attachments = [], workspaceKind, model, effort, permissionMode, fastMode, agentDeviceId } = draft
  const at = instant.toISOString()
  const files = attachments.filter(({ path }) => !path.startsWith('clipboard://'))
  const title = deriveOptimisticSessionTitle({
    text: draft.firstMessage,
    fileNames: files.map(({ originalName, name }) => originalName || name).filter(Boolean),
    firstFileIsImage: attachments[0]?.category === 'image',
    imageLabel: i18n.t('session.common.photo'),
    fileLabel: i18n.t('session.common.file'),
  })
  return {
    id: sessionId,
    userId: '',
    title: title || DEFAULT_DRAFT_SESSION_TITLE,
    workingDir: workDir ?? draft.workingDir,
    ...{ workspaceKind, model, effort, permissionMode, fastMode },
    status: 'active',
    // Known to be no special conversation, so that its screen opens without asking the computer.
    source: null,
    agentKind: rowAgentKind(draft.agentKind),
    ...{ userSendAt: at, createdAt: at, updatedAt: at },
    providerId: draft.providerId,
    ...(agentDeviceId && { agentDeviceId }),
    _count: { messages: 0 },
  } as RemoteSession
}

/** The same task, told by where and with what it works: a session made for one draft serves only drafts like it. */
export const sameWorkplace = (a: NewSessionDraft, b: NewSessionDraft): boolean =>
  JSON.stringify(buildRemoteCreateSessionOptions(a)) === JSON.stringify(buildRemoteCreateSessionOptions(b))
