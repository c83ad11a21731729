/*
 * Derives what the queue panel and its rows show from queue data, without changing that data.
 * buildQueuePanelSummary chooses one state for the panel and words it through a localizer.
 * queueItemVisibleText builds a message's readable text from the source and paste ranges that
 * queueItemVisibleSource finds. buildQueueRowPresentation combines authorship, locks and position
 * into the actions of a row, and uses queueMoveTargetIndex to leave out moves that lead nowhere.
 */
import { syntheticTriggerKind } from 'tamber-shared/conversation/continuation-messages'
import { type Localizer, mobilePresentationLocalizer } from '@/i18n/presentation-localizer'
import { asRecord, parseJson, readInteger, readText } from '@/lib/read-record'
import type { SentPastedTextRange } from '../../composer/document/sent-text-ranges'
import type { InputProjection } from '../../composer/queue/input-projection'
import type { QueuedRemoteMessage } from '../../composer/queue/queued-remote-message'
import {
  asyncQuestionReplyDisplayText,
  isAsyncQuestionReplyClientId,
} from '../../conversation/requests/async-question-replies'

export interface QueuePanelSummary {
  title: string
  detail: string
  hint: string
  visibleCount: number
  hiddenCount: number
}

type PanelText = readonly [key: string, fallback: string]

const PANELS = {
  error: {
    title: ['errorTitle', '队列需要处理'],
    hint: ['errorHint', '先处理队列错误，再继续发送新的消息。'],
  },
  abort: {
    title: ['abortTitle', '停止处理中'],
    hint: ['abortHint', '停止完成前先不要重复发送，保留的消息会继续显示在这里。'],
  },
  paused: {
    title: ['pausedTitle', '队列已暂停'],
    hint: ['pausedHint', '点“继续”后会按当前顺序继续发送到桌面端。'],
  },
  default: {
    title: ['defaultTitle', '待发送队列'],
    hint: ['defaultHint', '可调整顺序、插话、编辑或删除普通队列消息。'],
  },
} as const satisfies Record<string, { title: PanelText; hint: PanelText }>

type PanelProjection = Pick<
  InputProjection,
  'pendingQueue' | 'queueExpanded' | 'error' | 'errorRetryText' | 'queueAbortPending' | 'queuePaused'
>

function detailOf(state: keyof typeof PANELS, { pendingQueue, errorRetryText }: PanelProjection): PanelText {
  const count = pendingQueue.length
  switch (state) {
    case 'error':
      return errorRetryText ? ['sendFailedRetryable', '发送失败 · 可重试'] : ['sendFailed', '发送失败']
    case 'abort':
      return count > 0 ? ['abortQueued', `${count} 条消息保留在队列里`] : ['abortWaiting', '等待桌面端确认停止']
    case 'paused':
      return ['pausedDetail', `${count} 条消息等待恢复`]
    case 'default':
      return ['defaultDetail', `${count} 条消息 · 按桌面端顺序发送`]
  }
}

/** The inputs that wait at the computer, in a few words. */
export function buildQueuePanelSummary(
  projection: PanelProjection,
  hint?: string | null,
  maxVisible = 3,
  localizer: Localizer = mobilePresentationLocalizer,
): QueuePanelSummary {
  const count = projection.pendingQueue.length
  // A negative limit counts as zero. With 5 inputs, a collapsed queue and a limit of 3, 3 are
  // visible and 5 - 3 = 2 hidden; expanded, all 5 are visible and none hidden.
  const visibleCount = projection.queueExpanded ? count : Math.min(count, Math.max(0, maxVisible))
  const { error, queueAbortPending, queuePaused } = projection
  // The order is a priority: an error hides a stop in progress, which hides a pause.
  const state = error ? 'error' : queueAbortPending ? 'abort' : queuePaused ? 'paused' : 'default'
  const say = ([key, fallback]: PanelText) =>
    localizer.translate(`message.queuePresentation.panel.${key}`, fallback, { count })
  return {
    title: say(PANELS[state].title),
    detail: say(detailOf(state, projection)),
    hint: hint ?? say(PANELS[state].hint),
    visibleCount,
    hiddenCount: Math.max(0, count - visibleCount),
  }
}

type QueuedItem = Partial<QueuedRemoteMessage>

/** Sent on the user's behalf: by an automation, another session or a plugin. */
export function isAutoSentQueueItem({ origin, sourcePlugin }: QueuedItem): boolean {
  const kind = asRecord(origin)?.kind
  // A plugin id made of spaces alone does not count.
  return kind === 'scheduler' || kind === 'session' || Boolean(readText(asRecord(sourcePlugin)?.pluginId)?.trim())
}
/** Who wrote it, in a task of several people. */
export const queueItemAuthor = ({ sharedTaskAuthor }: QueuedItem) => {
  const author = asRecord(sharedTaskAuthor)
  return author && { accountId: readText(author.accountId), name: readText(author.displayName) }
}
export const isBrumeQueueItem = ({ origin }: QueuedItem): boolean => asRecord(origin)?.kind === 'brume'

export interface QueueItemVisibleSource {
  text: string
  /** Pastes, which are shown by their labels. */
  replaceRanges: SentPastedTextRange[] | null
}

const persistedText = (persistedContent: string) => readText(asRecord(parseJson(persistedContent))?.text)

/**
 * Ranges are taken as a whole or not at all, because queueItemVisibleText slices along them in
 * order. Each start is bounded below by the previous end, and each end by start + 1 and the text's
 * length. So 4–8 followed by 6–9 yields null, as 6 lies before 8.
 */
function fittingRanges(value: unknown, text: string): SentPastedTextRange[] | null {
  const ranges = Array.isArray(value) ? (value as SentPastedTextRange[]) : []
  let at = 0
  for (const range of ranges) {
    const start = readInteger(range?.start, at)
    const end = start === null ? null : readInteger(range.end, start + 1, text.length)
    if (end === null || typeof range.display !== 'string') return null
    at = end
  }
  return ranges.length > 0 ? ranges : null
}

export function queueItemVisibleSource(item: QueuedItem): QueueItemVisibleSource {
  const { text = '', persistedContent, clientId, files, chatMessage } = item
  const plain = (shown: string) => ({ text: shown, replaceRanges: null })
  if (isAsyncQuestionReplyClientId(clientId)) {
    // A stored reply may be JSON or bare text; it is parsed only if it starts with a brace.
    const stored = persistedContent?.startsWith('{') ? persistedText(persistedContent) : null
    return plain(asyncQuestionReplyDisplayText(stored ?? (persistedContent || text)))
  }
  // The user's own input is shown from text even when persisted content exists.
  if (!isAutoSentQueueItem(item)) return plain(text)
  const source = persistedContent ?? text
  const hasFiles = Array.isArray(files) && files.length > 0
  // Without files or paste ranges the source is shown literally, so an automation's prompt that
  // happens to be JSON is not unwrapped.
  if (!hasFiles && !chatMessage?.pastedTextRanges) return plain(source)
  const stored = persistedText(source)
  // Paste offsets count within the unwrapped text, so they are dropped when it cannot be read.
  return stored === null
    ? plain(source)
    : { text: stored, replaceRanges: fittingRanges(chatMessage?.pastedTextRanges, stored) }
}

export function queueItemVisibleText(item: QueuedItem): string {
  const { text, replaceRanges } = queueItemVisibleSource(item)
  let shown = ''
  let at = 0
  // at marks the end of the last replaced stretch. For 'ab12cd' with 2–4 shown as [x], the loop
  // gives 'ab[x]' and the tail adds 'cd'; with no ranges, the tail is the whole text.
  for (const { start, end, display } of replaceRanges ?? []) {
    shown += text.slice(at, start) + display
    at = end
  }
  return shown + text.slice(at)
}

/** Where an input goes in the queue as it stands before the move; null at the end of the road. */
export function queueMoveTargetIndex(index: number, length: number, direction: 'up' | 'down'): number | null {
  if (!Number.isInteger(index) || !Number.isInteger(length) || index < 0 || index >= length) return null
  if (direction === 'up') return index > 0 ? index - 1 : null
  // The target is the slot to insert before, counted while the input still stands in its old
  // place. In a, b, c, d, moving b at 1 down gives 3, before d, and the result is a, c, b, d.
  return index < length - 1 ? index + 2 : null
}

/** Stopping the agent must not cost the inputs that wait. */
export const stopOptionsForProjection = ({
  pendingQueue,
}: Pick<InputProjection, 'pendingQueue'>): { keepQueue: true; pauseQueue: true } | undefined =>
  pendingQueue.length > 0 ? { keepQueue: true, pauseQueue: true } : undefined

export type QueueRowAction = 'steer' | 'edit' | 'moveUp' | 'moveDown' | 'remove'
export interface QueueRowPresentation {
  /**
   * An absent key means the action is not offered; a present one may still be disabled for now.
   */
  actions: Partial<Record<QueueRowAction, { disabled: boolean }>>
  hint: string | null
}

/** What the user may do with one queued input. Those of others can only be taken out. */
export function buildQueueRowPresentation(
  row: {
    busy: boolean
    item: QueuedRemoteMessage
    /**
     * Position in the whole queue, since it is compared with queueLength to rule out moves at
     * either end.
     */
    originalIndex: number
    projection: Pick<InputProjection, 'steeringQueueClientIds' | 'queueInteractionLocks' | 'queueEditLocks'>
    queueLength: number
    readOnlyReason?: string | null
    /** Somebody else wrote it, in a task where the user is a guest. */
    isForeign?: boolean
  },
  localizer: Localizer = mobilePresentationLocalizer,
): QueueRowPresentation {
  const { busy, item, originalIndex, projection, queueLength, readOnlyReason } = row
  if (row.isForeign) return { actions: {}, hint: null }
  const { clientId } = item
  const isSteering = projection.steeringQueueClientIds.includes(clientId)
  const isHeld = [projection.queueInteractionLocks, projection.queueEditLocks].some((locks) => locks.includes(clientId))
  // One flag serves all actions of the row. Steering and the locks disable it without a hint;
  // read-only and busy have words, read-only first.
  const disabled = busy || Boolean(readOnlyReason) || isSteering || isHeld
  // Automated inputs and those of kind brume can be neither steered nor edited, yet may still be
  // moved or removed.
  const isOwn = !isAutoSentQueueItem(item) && !isBrumeQueueItem(item)
  const canMove = (direction: 'up' | 'down') => queueMoveTargetIndex(originalIndex, queueLength, direction) !== null
  return {
    actions: {
      ...(isOwn && { steer: { disabled } }),
      // A request of the app's own, as to go on, has no words to change.
      ...(isOwn && !syntheticTriggerKind(item.text) && { edit: { disabled } }),
      ...(canMove('up') && { moveUp: { disabled } }),
      ...(canMove('down') && { moveDown: { disabled } }),
      remove: { disabled },
    },
    hint: readOnlyReason || (busy ? localizer.translate('message.queuePresentation.row.busy', '正在处理队列') : null),
  }
}
