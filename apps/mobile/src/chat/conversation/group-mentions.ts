/**
 * Finds the member that a mention in a group message stands for, and cuts message texts into plain
 * and mention pieces. `botGroupMentionMember` weighs the label against the recorded mentions, the
 * words for everyone and all bots, and the members' names, including the one
 * `botGroupMentionDisplayName` builds. `splitBotGroupMentionSegments` knows labels but no members,
 * so a piece it marks as a mention may still resolve to nobody.
 */
export interface BotGroupMember {
  botId: string
  name: string
  nickname?: string
  displayName?: string
  ownerName?: string
  isOwned?: boolean
  actorKind?: string
}
export interface BotGroupMentionContext {
  members?: readonly BotGroupMember[]
  mentions?: { all: boolean; allBots?: boolean; botIds: readonly string[] }
  /** The server keeps whom the message mentions. */
  serverBacked?: boolean
  allLabels?: readonly string[]
  allBotsLabels?: readonly string[]
  labels?: readonly string[]
  onPress?(member: BotGroupMember, point: { x: number; y: number }): void
}

const EVERYONE = ['所有人', '全員', '모두', 'all', 'everyone']
const ALL_BOTS = ['所有伙伴', '所有夥伴', 'すべての仲間', '모든 동반자', 'all buddies', 'bots']
/** What older versions called all bots of a group. */
export const LEGACY_BOT_GROUP_ALL_BOTS_LABELS = [
  ...['All teammates', '모든 동료', 'Alle Teammitglieder', 'Tous les coéquipiers', 'Todos los compañeros'],
  ...['Todos os colegas', '诸同僚', '諸同僚'],
]

/**
 * Compares whole labels and ignores case, unlike the comparison with member names further down.
 */
const names = (labels: readonly string[], needle: string) =>
  labels.some((label) => label.toLowerCase() === needle.toLowerCase())

/** A bot of someone else carries their name. */
export function botGroupMentionDisplayName(member: BotGroupMember): string {
  const name = member.name.trim()
  const owner = member.ownerName?.trim()
  const suffix = ` (${owner})`
  // `isOwned` has to be exactly false; when it is left out, the bot does not count as someone
  // else's. Without an owner `suffix` holds no real name, but it is not used then.
  const isForeign = Boolean(owner) && member.isOwned === false && member.actorKind !== 'human'
  return isForeign && !name.endsWith(suffix) ? name + suffix : name
}

/** The one member that a mention means; none for everyone, and none when several could be meant. */
export function botGroupMentionMember(label: string, context: BotGroupMentionContext): BotGroupMember | undefined {
  const { members = [], mentions, allLabels = [], allBotsLabels = [] } = context
  if (!mentions) return
  const needle = label.replace(/^@/, '').trim()
  const { all, allBots, botIds } = mentions
  // The server recorded no target at all, so the label may mean any member by name. Without
  // `serverBacked` an empty `botIds` matches nobody.
  const isOpen = context.serverBacked === true && !all && !allBots && botIds.length === 0
  // Applies only if the message calls everyone or is open. Otherwise a mentioned bot that is
  // itself named "all" can still be found below.
  if ((all || isOpen) && names([...allLabels, ...EVERYONE], needle)) return
  const botLabels = [...allBotsLabels, ...LEGACY_BOT_GROUP_ALL_BOTS_LABELS, ...ALL_BOTS]
  if ((allBots || isOpen) && names(botLabels, needle)) return
  const candidates = members.filter((member) => {
    if (!isOpen && !botIds.includes(member.botId)) return false
    const called = member.nickname ?? member.displayName ?? member.name
    return [member.name, botGroupMentionDisplayName(member), called].some((name) => name.trim() === needle)
  })
  return candidates.length === 1 ? candidates[0] : undefined
}

export interface MentionSegment {
  text: string
  isMention: boolean
}

/** Cuts a text at the mentions of the given labels; a mention begins where a word may. */
export function splitBotGroupMentionSegments(text: string, labels: readonly string[]): MentionSegment[] {
  // Longest first, so that "Fern Green" is tried before "Fern". Empty labels have to go, since
  // every text starts with an empty string.
  const known = [...new Set(labels.map((label) => label.trim()).filter(Boolean))].sort((a, b) => b.length - a.length)
  const segments: MentionSegment[] = []
  // Start of the text that is not yet in a segment.
  let plainFrom = 0
  for (let at = text.indexOf('@'); at >= 0; at = text.indexOf('@', at + 1)) {
    const label = known.find((name) => text.startsWith(name, at + 1))
    // An "@" inside a label that was just cut lies before `plainFrom` and is skipped. A letter,
    // digit or underscore of any script in front also rules it out; at the start of the text a
    // space stands in.
    if (!label || at < plainFrom || /[\p{L}\p{N}_]/u.test(text[at - 1] ?? ' ')) continue
    const end = at + 1 + label.length
    if (/[A-Za-z0-9_]/.test(label.at(-1) ?? '') && /[A-Za-z0-9_]/.test(text[end] ?? ' ')) continue
    if (at > plainFrom) segments.push({ text: text.slice(plainFrom, at), isMention: false })
    segments.push({ text: text.slice(at, end), isMention: true })
    plainFrom = end
  }
  // The pieces joined together give the text again; an empty text gives no pieces.
  if (plainFrom < text.length) segments.push({ text: text.slice(plainFrom), isMention: false })
  return segments
}
