/*
 * Surrounds the message list of a companion's conversation with the contexts that its rows read,
 * and hands the final rows and row actions to the children function. The talk context changes
 * seldom: its facts and find functions read the newest items through a ref, so words that stream
 * in do not renew it. It is renewed when earlier history or another ending arrives, which factsKey
 * detects. In a thread, the question that it grew from is put in front of the items.
 */
import { useRouter } from 'expo-router'
import { type ComponentProps, useMemo, useRef } from 'react'
import { CompanionThreadRoot, useCompanionThreads } from '@/chat/teammates/companion-threads'
import { RemoteCompanionAvatar } from '@/chat/teammates/remote-companion-avatar'
import { useTranslation } from '@/i18n/use-translation'
import { replyQuoteKey, setPendingCompanionReplyQuote } from '@/sessions/composer/quotes/pending-reply-quotes'
import type { MessageRenderItem } from '@/sessions/conversation/items/render-items'
import { clientIdOf } from '@/sessions/conversation-view/list/item-client-ids'
import { AnswererNameContext, MessagePartsContext } from '@/sessions/conversation-view/message-parts'
import type { SessionDress } from '@/sessions/session-screen/dress/session-dress'
import { useSessionPendingInteractions } from '@/sessions/store/use-session-store'
import { useMessageHistoryActive } from '@/ui/panes/recent-message-histories'
import { talkFacts } from './arranged-talk'
import { companionMessageParts } from './message-parts'
import { PluginWorkContext, usePluginWork } from './plugins-used'
import { companionReplyQuoteFor } from './reply-quotes'
import { type Talk, TalkContext } from './talk-context'
import { useCompanion } from './use-companion'

type Props = ComponentProps<SessionDress['Messages']>

/** Around the messages of a talk: who speaks, the threads that hang on them, and how one answers another. */
export function CompanionMessages({ screen, said, items, hasOlder, actions, children }: Props) {
  const { place, sheet } = screen
  const { deviceId, deviceName, sessionId } = place
  const { t } = useTranslation()
  const router = useRouter()
  const companion = useCompanion(screen)
  const { botId, name, avatar, online, threadRoot, isHistory } = companion
  const isActive = useMessageHistoryActive()
  // Kept between renders because it is handed to useCompanionThreads, which would otherwise get a
  // new function each time.
  const face = useMemo(
    () => <RemoteCompanionAvatar framed {...{ avatar, name, deviceId, online }} size={20} />,
    [avatar, name, deviceId, online],
  )
  // Threads are enabled neither inside a thread nor in a conversation that is over.
  const threads = useCompanionThreads({
    ...{ deviceId, deviceName, botId, sessionId, avatar: face, active: isActive },
    enabled: !threadRoot && !isHistory,
  })
  // These are worked out on every render, but the rows are told only when factsKey differs: with
  // "m7" as the first key, a third ending turns "m7 2" into "m7 3".
  const facts = talkFacts(said)
  const latest = useRef({ items, facts })
  // Written during render and not in an effect, so that rows drawn in this same pass already find
  // the new items.
  latest.current = { items, facts }
  // What a row knows of those before it is settled when it comes, but for earlier history and the ends of tasks.
  const factsKey = `${said[0]?.key} ${facts.endings.size}`
  // biome-ignore lint/correctness/useExhaustiveDependencies: the rows look anew when it changes
  const talk = useMemo<Talk>(
    () => ({
      ...{ deviceId, threads, companion: { botId, name, avatar, online } },
      // A function instead of the value: with the facts themselves in the context, every streamed
      // word would redraw each row that uses it.
      facts: () => latest.current.facts,
      find: (clientId) => messageOf(latest.current.items, clientId),
      // The time makes every request a new one, so a second press on the same quote still changes
      // the route parameters.
      locate: (focusClientId) => router.setParams({ focusClientId, focusRequestKey: String(Date.now()) }),
      // A message that yields no quote is passed over without a sign. Otherwise the quote is left
      // under a key of device and session.
      quote(message) {
        const quote = companionReplyQuoteFor(message)
        if (quote) setPendingCompanionReplyQuote(replyQuoteKey(deviceId, sessionId), quote)
      },
      openSettings: (page) => sheet.set({ kind: 'profile', page }),
    }),
    [deviceId, sessionId, factsKey, threads, botId, name, avatar, online, router, sheet],
  )
  const pluginWork = usePluginWork(sessionId, items)
  const isAsking = useSessionPendingInteractions(sessionId).length > 0
  // Spreading false adds nothing, so each extra entry exists only when its condition holds. The
  // history entry must follow the spread of actions, or it would be overwritten.
  const rowActions = useMemo(
    () => ({
      ...actions,
      ...(isAsking && { companionAttentionLabel: t('groupChat.task.live.waiting') }),
      // What is over can be read, not answered.
      ...(isHistory && { onAddToChat: undefined }),
    }),
    [actions, isAsking, isHistory, t],
  )
  // Taken apart into two strings so that the memo below compares their values and not the identity
  // of threadRoot.
  const { sessionId: rootSessionId, clientId: rootClientId } = threadRoot ?? {}
  const root = useMemo<MessageRenderItem | null>(() => {
    if (!rootSessionId || !rootClientId) return null
    const question = { deviceId, rootSessionId, rootClientId }
    const row = <CompanionThreadRoot {...question} companionName={name} enabled={isActive} />
    return { type: 'drawn', key: 'thread-root', row, isAside: true }
  }, [rootSessionId, rootClientId, deviceId, name, isActive])
  // The question may head the list only when nothing older is left to load; before that, it would
  // stand directly above messages from the middle of the thread.
  const rows = useMemo(() => (root && !hasOlder ? [root, ...items] : items), [root, hasOlder, items])
  return (
    <MessagePartsContext value={companionMessageParts}>
      <AnswererNameContext value={name}>
        <TalkContext value={talk}>
          <PluginWorkContext value={pluginWork}>{children(rows, rowActions)}</PluginWorkContext>
        </TalkContext>
      </AnswererNameContext>
    </MessagePartsContext>
  )
}

/**
 * Searches from the end, so the latest message wins if a client id occurs twice. The type is
 * checked again because the search does not narrow what it returns.
 */
function messageOf(items: readonly MessageRenderItem[], clientId: string) {
  const item = items.findLast((one) => one.type === 'message' && clientIdOf(one.message) === clientId)
  return item?.type === 'message' ? item.message : undefined
}
