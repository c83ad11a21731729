/*
 * Turns the state of one task into what its header shows: title, subtitle, state chips, a line of
 * advice and a list of actions. The summary works out each label once and feeds it to several
 * priority chains, in which the first label that isn't falsy wins. The actions carry their own
 * reasons for being disabled, and a separate projection then splits them into visible buttons and
 * a menu. Nothing here keeps state; the result depends on the input and the texts.
 */
import { appTexts, joinParts, presentationText, type TextSource } from '@/labels/presentation-text'
import { sessionCollaborationLabel, sessionWorkspaceTitle, sessionWorktreeLabel } from '@/labels/tasks/session-labels'
import { readName } from '@/lib/read-record'
import { mobileAgentLabel } from '@/models/agents/agent-names'
import type { RemoteSession } from '../../store/remote-session'

export interface SessionOverviewInput {
  session: RemoteSession
  /** Why the computer can't be used now. */
  remoteUnavailableReason?: string | null
  /** Requests that wait for the user. */
  pendingCount: number
  readOnlyReason?: string | null
  queuePaused: boolean
  queueCount: number
  /** Whether there is a queue to open; without it the number of messages decides. */
  queueAvailable?: boolean
  queueOpen: boolean
  searchOpen: boolean
  messageCount: number
}

export type SessionActionId = 'settings' | 'usage' | 'files' | 'queue' | 'search'
export interface SessionAction {
  id: SessionActionId
  label: string
  accessibilityLabel: string
  /** What it opens is open. */
  active: boolean
  attention: boolean
  disabled: boolean
  /**
   * Set together with disabled: true; an action that can be used has no such field.
   */
  disabledReason?: string
  testID: string
}
export interface SessionStateChip {
  id: string
  label: string
  strong: true
}
export interface SessionOverview {
  title: string
  runtimeSubtitle: string
  stateChips: SessionStateChip[]
  /** What the user can do now. */
  actionCopy: string | null
  actions: SessionAction[]
  attentionLabel: string | null
  filesEnabled: boolean
}

const STATUS: Record<string, string> = { archived: '已归档', deleted: '已删除' }

/** What there is to know and to do about an open task; null as texts gives the fallback words. */
export function summarizeSessionOverview(input: SessionOverviewInput, texts: TextSource = appTexts): SessionOverview {
  const { session, pendingCount, queuePaused, readOnlyReason, remoteUnavailableReason } = input
  const text = (key: string, fallback: string, values?: Record<string, unknown>) =>
    presentationText(texts, `session.presentation.overview.${key}`, fallback, values)
  const status = String(session.status)
  // The empty fallback is falsy, so a status without words of its own goes on to those of an
  // active task. Without texts, "archived" becomes 已归档 from STATUS, and a status that isn't listed
  // there becomes 活跃.
  const statusText = text(`status.${status}`, '') || text('status.active', STATUS[status] ?? '活跃')
  // False when nothing waits, which drops it from the chips and lets the chains below go on to
  // their next entry.
  const pending = pendingCount > 0 && text('pendingCount', `待处理 ${pendingCount}`, { count: pendingCount })
  const readOnly = readOnlyReason ? text('readOnly', '只读') : null
  const paused = queuePaused && text('queuePaused', '队列暂停')
  // The order here is the order on screen; entries with a falsy label are dropped when the chips
  // are built. An archived task with two requests thus shows 待处理 2 and then 已归档, while an active
  // status gets no chip.
  const chips: [id: string, label: string | null | false][] = [
    ['remote-unavailable', remoteUnavailableReason ? text('unavailable', '不可用') : null],
    ['pending', pending],
    ['read-only', readOnly],
    ['status', status !== 'active' && statusText],
    ['queue-paused', paused],
  ]
  const advice = (key: string, fallback: string) => text(`actionCopy.${key}`, fallback)
  // actionCopy and attentionLabel are separate chains, and their order is their priority. Two
  // pending requests on an archived task give the advice about requests, not the one about
  // archiving. The reasons for an unavailable computer or a read-only task are shown word for word
  // as they came in.
  return {
    title: sessionWorkspaceTitle(session),
    runtimeSubtitle: joinParts([
      sessionCollaborationLabel(session, texts),
      sessionWorktreeLabel(session),
      mobileAgentLabel(session.agentKind),
      readName(session.model),
      readName(session.permissionMode),
      session.fastMode ? 'Fast' : null,
    ]),
    stateChips: chips.flatMap(([id, label]) => (label ? { id, label, strong: true as const } : [])),
    actionCopy:
      remoteUnavailableReason ||
      (pending && advice('pending', '先处理待处理请求，处理后输入区会恢复。')) ||
      readOnlyReason ||
      (status === 'archived' && advice('archived', '任务已归档，发送消息会自动取消归档。')) ||
      (status === 'deleted' && advice('deleted', '任务已删除，不能继续操作。')) ||
      (paused && advice('queuePaused', '队列已暂停，可在队列面板继续执行。')) ||
      null,
    actions: sessionActions(input, text),
    attentionLabel: pending || readOnly || (status === 'archived' && statusText) || paused || null,
    filesEnabled: readName(session.workingDir) !== null,
  }
}

type Text = (key: string, fallback: string) => string

/**
 * Builds the five actions in a fixed order, which the menu later keeps for those it holds.
 */
function sessionActions(input: SessionOverviewInput, text: Text): SessionAction[] {
  const { session, queueCount, queuePaused, queueOpen, searchOpen } = input
  // Gives the common fields with all three flags off. It has to be spread first in each action, so
  // that the fields after it can override them. Search brings its own key, since its spoken label
  // changes with whether it is open.
  const named = (id: SessionActionId, label: string, a11y: string, a11yKey = 'a11y') => ({
    id,
    label: text(`actions.${id}.label`, label),
    accessibilityLabel: text(`actions.${id}.${a11yKey}`, a11y),
    ...{ active: false, attention: false, disabled: false },
  })
  // The reason is a function, so its text is looked up just when the action is refused. Spread
  // before named(), its disabled: true would be overwritten by false.
  const unless = (isPossible: boolean, reason: () => string) =>
    isPossible ? {} : { disabled: true, disabledReason: reason() }
  const queue = named('queue', '队列', '打开队列面板')
  return [
    {
      ...named('settings', '设置', '打开任务设置'),
      attention: Boolean(input.readOnlyReason),
      testID: 'session.controlsToggle',
    },
    { ...named('usage', '用量', '查看任务用量'), testID: 'session.usageButton' },
    {
      ...named('files', '文件', '浏览远程文件'),
      ...unless(readName(session.workingDir) !== null, () =>
        text('disabled.files', '这个任务没有远程工作目录，不能浏览文件。'),
      ),
      testID: 'session.filesButton',
    },
    {
      ...queue,
      label: queuePaused ? text('queuePaused', '队列暂停') : queue.label,
      active: queueOpen,
      attention: queueCount > 0 || queuePaused,
      ...unless(input.queueAvailable ?? queueCount > 0, () => queueRefusal(input, text)),
      testID: 'session.queueButton',
    },
    {
      ...named('search', '搜索', searchOpen ? '关闭消息搜索' : '搜索消息', searchOpen ? 'closeA11y' : 'openA11y'),
      active: searchOpen,
      ...unless(input.messageCount > 0, () => text('disabled.search', '当前没有可搜索的消息。')),
      testID: 'session.searchToggleButton',
    },
  ]
}

/**
 * Names one cause, the first that holds, so the order of the checks is their priority. The last
 * text is reached when the caller rules the queue out although it has messages; when the count
 * alone decides, an empty queue has already returned above.
 */
function queueRefusal(input: SessionOverviewInput, text: Text): string {
  if (input.remoteUnavailableReason)
    return text('disabled.queueUnavailable', '被控电脑暂不可用，重新同步后再查看队列。')
  if (input.pendingCount > 0) return text('disabled.queuePending', '先处理待处理请求，处理后队列面板会恢复。')
  if (input.queuePaused) return text('disabled.queuePausedEmpty', '队列已暂停，但当前没有可继续的队列消息。')
  if (input.queueCount <= 0) return text('disabled.queueEmpty', '当前没有队列消息。')
  return text('disabled.queueDefault', '当前状态暂不能打开队列面板。')
}

/**
 * Both the set of actions that may stand outside the menu and their order there. Usage isn't in it
 * and so stays in the menu.
 */
const SHOWN_WHEN_POSSIBLE: readonly SessionActionId[] = ['settings', 'queue', 'files', 'search']

/** What a phone shows at once, and what it keeps in the menu. */
export function projectMobileSessionActions(actions: readonly SessionAction[]) {
  // Settings stays visible even if disabled; the others give up their place when they can't be
  // used.
  const isPrimary = ({ id, disabled }: SessionAction) =>
    id === 'settings' || (SHOWN_WHEN_POSSIBLE.includes(id) && !disabled)
  const rank = ({ id }: SessionAction) => SHOWN_WHEN_POSSIBLE.indexOf(id)
  // filter makes a new array, so sorting it leaves the caller's list as it was. With everything
  // possible the buttons are settings, queue, files, search, and the menu holds usage.
  return {
    primaryActions: actions.filter(isPrimary).sort((a, b) => rank(a) - rank(b)),
    hiddenActions: actions.filter((action) => !isPrimary(action)),
  }
}
