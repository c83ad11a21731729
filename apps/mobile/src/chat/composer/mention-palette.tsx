/*
 * Shows a list of bots and audiences while the caret stands in a name behind an "@", and puts the
 * chosen one into the draft. Each draw derives the query from the draft text and the caret; the
 * only state of its own is the place of a dismissed "@". A pick changes the text, reports a bot to
 * the mention tracker, then gives the same document to the draft and the field.
 */
import { useIsFocused } from 'expo-router'
import { Users } from 'lucide-react-native'
import { useState } from 'react'
import type { BotGroupMember } from 'tamber-shared/bot-groups/chat-data'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { textComposerDocument } from '@/sessions/composer/document/composer-document'
import type { SessionDraft } from '@/sessions/composer/drafts/session-draft'
import { ComposerPaletteFrame } from '@/sessions/composer/palettes/palette-frame'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { useBackCloses } from '@/ui/navigation/use-back-closes'
import { BOT_GROUP_STEP_AVATAR_SIZE, BotGroupAvatar } from '../faces/bot-group-avatar'
import { identityOfMember } from '../faces/group-identities'
import { isActiveBotGroupMember } from '../records/membership'
import { filterBotGroupMentionCandidates, findBotGroupMentionQuery, insertBotGroupMention } from './mention-editing'
import type { useTrackedMentions } from './use-tracked-mentions'

interface PaletteProps {
  draft: SessionDraft
  members: readonly BotGroupMember[]
  deviceId: string
  canCallAllBots: boolean
  mentions: ReturnType<typeof useTrackedMentions>
  maxHeight: number
}

/**
 * Without a member the entry stands for an audience, such as everyone.
 */
interface Candidate {
  name: string
  member?: BotGroupMember
}

/** Offers who can be called while somebody writes behind an "@". Apart from the card, so that typing draws it alone. */
export function MentionPalette({ draft, members, deviceId, canCallAllBots, mentions, maxHeight }: PaletteProps) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const { source, field } = draft
  const text = useStore({ get: source.getSnapshot, subscribe: source.subscribe }, (snapshot) => snapshot.draft)
  // Without a mounted field the end of the text stands in for the caret.
  const caret = field.current?.getSelection(text).end ?? text.length
  const query = findBotGroupMentionQuery(text, caret)
  const [dismissed, setDismissed] = useState<number | null>(null)
  // Setting state while drawing makes React draw again at once. When no name is being written any
  // more, the dismissal is forgotten, so a new "@" at the same place opens the list again.
  if (query === null && dismissed !== null) setDismissed(null)
  const isShown = query !== null && query.start !== dismissed
  // Hooks have to run on each draw, so this stands before the early returns, and useIsFocused
  // comes first in the condition, where isShown cannot skip it.
  useBackCloses(useIsFocused() && isShown, () => setDismissed(query?.start ?? null))
  if (!isShown) return null
  const others = members.filter((member) => !member.isSelf && isActiveBotGroupMember(member))
  const candidates: Candidate[] = [
    ...others.map((member) => ({ name: member.name, member })),
    { name: t('groupChat.composer.everyone') },
    ...(canCallAllBots ? [{ name: t('groupChat.composer.allBots') }] : []),
  ]
  const found = filterBotGroupMentionCandidates(query.query, candidates)
  // Words behind an "@" that mean nobody need no list that says so.
  if (found.length === 0) return null
  const insert = ({ name, member }: Candidate) => {
    const next = insertBotGroupMention(text, { start: query.start, end: caret }, name)
    // Audiences are not tracked; their labels are part of the context used to resolve the text.
    // For a bot, track also remembers next.text, so the draft change that follows compares equal
    // texts and keeps the pick.
    if (member) mentions.track({ start: query.start, label: name, botId: member.botId }, next.text)
    const document = textComposerDocument(next.text)
    draft.take(document)
    field.current?.applyDocumentAndFocusSelection(document, next.caret)
  }
  return (
    <ComposerPaletteFrame
      rows={found.map((candidate) => ({
        id: candidate.member?.botId ?? candidate.name,
        accessibilityLabel: t('groupChat.composer.mention', { name: candidate.name }),
        primary: candidate.name,
        secondary: candidate.member?.ownerName ?? '',
        leading: candidate.member ? (
          <BotGroupAvatar
            identity={identityOfMember(candidate.member)}
            size={BOT_GROUP_STEP_AVATAR_SIZE}
            deviceId={deviceId}
          />
        ) : (
          <Users size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
        ),
        onPress: () => insert(candidate),
        testID: 'botGroup.mentionRow',
      }))}
      {...{ field, maxHeight }}
      emptyText=""
      testID="botGroup.mentions"
    />
  )
}
