/*
 * Remembers which bots were picked and where, and uses that to work out whom a text calls. Each
 * reported draft change is compared with the text before it, so picks move along with edits or
 * drop out. The memory lives in refs, so changing it redraws nothing, and a newly mounted hook
 * starts without picks.
 */
import { useEffect, useMemo, useRef } from 'react'
import type { BotGroupMember } from 'tamber-shared/bot-groups/chat-data'
import { useTranslation } from '@/i18n/use-translation'
import type { SessionDraft } from '@/sessions/composer/drafts/session-draft'
import { LEGACY_BOT_GROUP_ALL_BOTS_LABELS } from '../conversation/group-mentions'
import { type MentionContext, resolveBotGroupMentions, type TrackedMention } from '../conversation/mention-labels'
import { retainBotGroupTrackedMentions } from './mention-editing'

/** Whom the text being written calls. Who was picked from the list is meant, also where others have the same name. */
export function useTrackedMentions(draft: SessionDraft, members: readonly BotGroupMember[], canCallAllBots: boolean) {
  const { t } = useTranslation()
  const context = useMemo(
    (): Omit<MentionContext, 'tracked'> => ({
      members: members.map(({ botId, name }) => ({ botId, name })),
      allLabels: [t('groupChat.composer.everyone')],
      allBotLabels: canCallAllBots ? [t('groupChat.composer.allBots'), ...LEGACY_BOT_GROUP_ALL_BOTS_LABELS] : [],
    }),
    [members, canCallAllBots, t],
  )
  const tracked = useRef<readonly TrackedMention[]>([])
  const latest = useRef(context)
  // The subscription and the returned object outlive a single draw, so they find the members and
  // labels of the latest one here.
  latest.current = context
  const text = useRef(draft.source.getSnapshot().draft)
  useEffect(
    () =>
      draft.source.subscribe(() => {
        const next = draft.source.getSnapshot().draft
        const edit = { ...latest.current, tracked: tracked.current }
        if (tracked.current.length > 0) tracked.current = retainBotGroupTrackedMentions(text.current, next, edit)
        // Updated also when there are no picks, as the next comparison starts from this text.
        text.current = next
      }),
    [draft],
  )
  return useMemo(
    () => ({
      /** After the mention has been put into the text. */
      track(mention: TrackedMention, next: string) {
        const edit = { ...latest.current, tracked: tracked.current }
        tracked.current = [...retainBotGroupTrackedMentions(text.current, next, edit), mention]
        text.current = next
      },
      resolve: (written: string) => resolveBotGroupMentions(written, { ...latest.current, tracked: tracked.current }),
    }),
    [],
  )
}
