/*
 * Places a system notice for each failed bot execution right behind the message that it failed to
 * answer. Failures are grouped by source id first, then mixed in during one pass over the
 * messages, so a failure whose source is not in the list gives no notice. Ids are cut separately
 * into slices of at most CHAT_EXECUTION_FAILURE_BATCH.
 */
import type { BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import { CHAT_EXECUTION_FAILURE_BATCH } from 'tamber-shared/chat'
import { groupBy } from '@/lib/group-by'
import { type BotGroupExecutionFailure, readBotGroupRuntimeFailureReason } from '../cards/notices'

/** Lists of ids that an address can carry. */
export const botGroupExecutionFailureBatches = (ids: readonly string[]): string[][] =>
  Array.from({ length: Math.ceil(ids.length / CHAT_EXECUTION_FAILURE_BATCH) }, (_, at) =>
    ids.slice(at * CHAT_EXECUTION_FAILURE_BATCH, (at + 1) * CHAT_EXECUTION_FAILURE_BATCH),
  )

/** Says behind each message which bots failed to answer it. */
export function projectBotGroupExecutionFailures(
  messages: readonly BotGroupMessage[],
  failures: readonly BotGroupExecutionFailure[] = [],
): readonly BotGroupMessage[] {
  if (failures.length === 0) return messages
  const bySource = groupBy(failures, ({ sourceMessageId }) => sourceMessageId)
  // A deleted message keeps its place but gets no notices.
  return messages.flatMap((message) => [
    message,
    ...(message.deleted ? [] : (bySource.get(message.id) ?? []).map((failure) => toNotice(failure, message))),
  ])
}

/**
 * The notice takes sequence and thread from its source, so it belongs where the source does. Its
 * id joins execution and epoch, so projecting the same failure again gives the same id.
 */
function toNotice(failure: BotGroupExecutionFailure, source: BotGroupMessage): BotGroupMessage {
  const { executionId, epoch, botId, botName, code, planId, updatedAt } = failure
  const reason = readBotGroupRuntimeFailureReason(code, failure.reason)
  return {
    id: `execution-failure:${executionId}:${epoch}`,
    ...{ sequence: source.sequence, kind: 'notice', authorKind: 'system', authorBotId: botId, authorName: botName },
    ...{ content: '', mentions: { all: false, botIds: [] }, planId, threadRootId: source.threadRootId ?? null },
    ...{ noticeCode: code === 'RUNTIME_TIMEOUT' ? 'member-timeout' : 'member-failed', runtimeFailureCode: code },
    ...(reason && { runtimeFailureReason: reason }),
    ...{ files: [], attachments: [], createdAt: updatedAt ?? source.createdAt },
  }
}
