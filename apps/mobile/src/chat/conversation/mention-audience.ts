import type { BotGroupMentions } from 'tamber-shared/bot-groups/chat-data'

/** Whom a message calls that names nobody in particular. */
export function botGroupMentionAudience({
  all,
  allBots,
}: Pick<BotGroupMentions, 'all' | 'allBots'>): 'everyone' | 'bots' | 'humans' | undefined {
  if (allBots) return all ? 'everyone' : 'bots'
  return all ? 'humans' : undefined
}
