/*
 * Works out whom a text calls: single bots, all people or all bots. `buildLabelEntries` turns the
 * context into labels sorted longest first, `scanMentionTokens` depends on that order to find
 * mentions from left to right, and `resolveBotGroupMentions` merges the tokens with the mentions
 * the user picked.
 */
import type { BotGroupMentions } from 'tamber-shared/bot-groups/chat-data'

export interface MentionMember {
  botId: string
  name: string
  nickname?: string
  displayName?: string
}
/** A mention that the user picked: it means this bot, whoever else is called the same. */
export interface TrackedMention {
  /** Where its "@" stands. */
  start: number
  /**
   * Without the "@".
   */
  label: string
  botId: string
}
export interface MentionContext {
  members: readonly MentionMember[]
  /** What calls all people, and all bots. */
  allLabels: readonly string[]
  allBotLabels?: readonly string[]
  tracked?: readonly TrackedMention[]
}
/**
 * `botIds` holds several ids when members share a label, and none for a group label or for a
 * picked label that no member carries.
 */
interface LabelEntry {
  label: string
  all: boolean
  allBots?: true
  botIds: string[]
}
export interface MentionToken {
  start: number
  end: number
  entry: LabelEntry
}

/** Behind these an "@" belongs to an address. */
export const isAddressCharacter = (character: string | undefined): boolean => /[A-Za-z0-9._%+-]/.test(character ?? ' ')
const isWordCharacter = (character: string | undefined) => /[A-Za-z0-9_]/.test(character ?? ' ')

/** What may follow an "@", the longest first. */
export function buildLabelEntries({
  members,
  allLabels,
  allBotLabels = [],
  tracked = [],
}: MentionContext): LabelEntry[] {
  const entries = new Map<string, LabelEntry>()
  const labelsOf = (texts: readonly (string | undefined)[]) => texts.map((text) => text?.trim() ?? '').filter(Boolean)
  for (const label of labelsOf(allLabels)) entries.set(label, { label, all: true, botIds: [] })
  // A label in both lists ends up meaning all bots, because this entry replaces the earlier one.
  for (const label of labelsOf(allBotLabels)) entries.set(label, { label, all: false, allBots: true, botIds: [] })
  for (const { botId, name, nickname, displayName } of members) {
    for (const label of labelsOf([name, nickname || displayName])) {
      const known = entries.get(label)
      // Group labels win: a bot with the same name is not reachable by typing it.
      if (known?.all || known?.allBots) continue
      const entry = known ?? { label, all: false, botIds: [] }
      // A bot whose name and nickname are equal is listed once; otherwise its label would look
      // shared.
      if (!entry.botIds.includes(botId)) entry.botIds.push(botId)
      entries.set(label, entry)
    }
  }
  // Keeps a picked mention findable when no member has that label any more; the bot id then comes
  // from the pick.
  for (const label of labelsOf(tracked.map((mention) => mention.label)))
    if (!entries.has(label)) entries.set(label, { label, all: false, botIds: [] })
  return [...entries.values()].sort((a, b) => b.label.length - a.label.length)
}

export function scanMentionTokens(text: string, entries: readonly LabelEntry[]): MentionToken[] {
  const tokens: MentionToken[] = []
  for (let start = text.indexOf('@'); start >= 0; ) {
    const fits = ({ label }: LabelEntry) =>
      text.startsWith(label, start + 1) &&
      !(isWordCharacter(label.at(-1)) && isWordCharacter(text[start + 1 + label.length]))
    const entry = isAddressCharacter(text[start - 1]) && start > 0 ? undefined : entries.find(fits)
    // Without a match the search goes on right behind the "@"; with one it jumps past the label,
    // so tokens never overlap.
    const end = start + 1 + (entry?.label.length ?? 0)
    if (entry) tokens.push({ start, end, entry })
    start = text.indexOf('@', end)
  }
  return tokens
}

/** Whom a text calls. */
export function resolveBotGroupMentions(text: string, context: MentionContext): BotGroupMentions {
  const botIds = new Set<string>()
  let all = false
  let allBots = false
  for (const { start, entry } of scanMentionTokens(text, buildLabelEntries(context))) {
    // Position and label both have to agree. The starts must therefore be moved along when the
    // text is edited, or the pick is ignored and the label's own meaning applies.
    const picked = (context.tracked ?? []).filter(
      (mention) => mention.start === start && mention.label.trim() === entry.label,
    )
    // A pick replaces the label's meaning, so picking a bot named like a group label does not call
    // the group.
    if (picked.length === 0) {
      all ||= entry.all
      allBots ||= entry.allBots === true
    }
    for (const botId of picked.length > 0 ? picked.map((mention) => mention.botId) : entry.botIds) botIds.add(botId)
  }
  return { all, ...(allBots && { allBots: true }), botIds: [...botIds] }
}
