/*
 * Ties reply threads to single messages of a companion's conversation. The hook asks the device
 * whether the companion supports such threads, lists them, and keys them by the client id of their
 * root message; its result feeds the summary under each message. Opening a thread has the device
 * make or find it, checks the session that comes back, stores it and then navigates.
 * CompanionThreadRoot works on the other side, reading and showing the root message above the open
 * thread's replies.
 */
import { useNavigation } from 'expo-router'
import { type ReactElement, useMemo, useRef, useState } from 'react'
import { View } from 'react-native'
import type { MessageRow, SessionRecord } from 'tamber-shared/records'
import { useAuth } from '@/auth/auth-context'
import { useDeviceConnection, useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord, readFitting, readInteger, readMoment, readName } from '@/lib/read-record'
import { useSteadyCallback } from '@/lib/use-steady-callback'
import { showAlert } from '@/platform/device/alerts'
import { appState } from '@/platform/device/app-state'
import { normalizeRemoteMessages } from '@/sessions/conversation/messages/normalize-messages'
import type { NormalizedMessage } from '@/sessions/conversation/messages/normalized-message'
import { clientIdOf } from '@/sessions/conversation-view/list/item-client-ids'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { useTheme } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { Text } from '@/ui/text/text'
import { BotGroupMarkdownText } from '../conversation/bot-group-text'
import { LabelledRule } from '../plans/timeline-pieces'
import { ChatThreadSummary } from '../threads/chat-thread-summary'
import { useRemoteCompanionQuery } from './use-remote-companion-query'

export interface CompanionThread {
  rootClientId: string
  replyCount: number
  lastReplyAt: number | undefined
}
export interface CompanionThreads {
  threads: ReadonlyMap<string, CompanionThread>
  avatar: ReactElement | null
  busy: boolean
  open(message: NormalizedMessage): void
}
interface ThreadsOptions {
  deviceId: string
  deviceName: string
  botId: string
  sessionId: string
  enabled: boolean
  avatar: ReactElement | null
  controlsReady?: boolean
  active?: boolean
}

const REFRESH_MS = 10_000
const MAX_TITLE = 60

/**
 * Without a root client id an entry couldn't be matched to a message, so it gives null. An
 * unreadable count becomes 0, and an unreadable time is left undefined.
 */
function readThread(value: unknown): CompanionThread | null {
  const record = asRecord(value)
  const rootClientId = readName(record?.rootClientId)
  if (!rootClientId) return null
  const replyCount = readInteger(record?.replyCount, 0) ?? 0
  return { rootClientId, replyCount, lastReplyAt: readMoment(record?.lastReplyAt) ?? undefined }
}

/** The threads that hang on messages of the conversation with a companion; undefined where there can be none. */
export function useCompanionThreads(options: ThreadsOptions): CompanionThreads | undefined {
  const { deviceId, deviceName, botId, sessionId, enabled, avatar, controlsReady = true, active = true } = options
  const { t } = useTranslation()
  const { accountGeneration } = useAuth()
  const { connectionEpoch } = useDeviceConnection(deviceId)
  const { invoke } = useDeviceLinkOperations()
  const push = useGuardedPush()
  const navigation = useNavigation()
  const bot = useRemoteCompanionQuery(deviceId, 'local-db:bots:get', [botId], { enabled: enabled && !!botId, active })
  const record = asRecord(bot.value)
  // Three things must hold: the caller enables it, the companion's record says it supports
  // threads, and this session is that companion's canonical one. In any other session of the same
  // companion nothing is offered.
  const isOffered = enabled && record?.dmThreadsSupported === true && record.canonicalSessionId === sessionId
  const question = { botId, rootSessionId: sessionId }
  const list = useRemoteCompanionQuery(deviceId, 'local-db:bots:dm-thread:list', [question], {
    ...{ enabled: isOffered, active, refreshIntervalMs: REFRESH_MS },
  })
  // Keyed by root client id, so of two entries with the same root the later one stays.
  const threads = useMemo(
    () => new Map(readFitting(list.value, readThread).map((thread) => [thread.rootClientId, thread])),
    [list.value],
  )
  const mayOpen = isOffered && controlsReady && active && list.online
  /** Whatever changes of this, what was begun before no longer leads anywhere. */
  const token = JSON.stringify([accountGeneration, connectionEpoch, deviceId, botId, sessionId, mayOpen])
  // Holds the newest token for code that resumes after an await, when the token in its own closure
  // may be outdated.
  const latest = useRef(token)
  latest.current = token
  // Keeps the token under which an opening began rather than a plain flag. When the device or
  // account changes, the tokens differ and isOpening is false at once, though the old request is
  // still under way.
  const [openingAs, setOpeningAs] = useState<string | null>(null)
  const isOpening = openingAs === token
  const open = useSteadyCallback(async (message: NormalizedMessage) => {
    // Guards against a second touch during an opening and a touch on a screen that has lost focus.
    if (!mayOpen || isOpening || !navigation.isFocused()) return
    setOpeningAs(token)
    // Asked after each await: the token must be unchanged, the screen focused and the app in
    // front. Otherwise a slow answer could navigate away from wherever the user has gone since.
    const isValid = () => latest.current === token && navigation.isFocused() && appState.get() === 'active'
    const rootClientId = clientIdOf(message)
    try {
      // Whitespace is collapsed before the cut, so line breaks don't use up the 60 characters:
      // "Fix  the\n\nbuild" becomes "Fix the build".
      const title = message.body.replace(/\s+/g, ' ').trim().slice(0, MAX_TITLE)
      const made = asRecord(
        await invoke(deviceId, 'local-db:bots:dm-thread:ensure', [{ ...question, rootClientId, title }]),
      )
      if (!isValid()) return
      // An answer that isn't ok or has no session id is turned into an error, to reach the same
      // alert as a failed call.
      const threadId = made?.ok === true ? readName(made.sessionId) : null
      if (!threadId) throw new Error('No thread was made')
      const session = asRecord(await invoke(deviceId, 'local-db:sessions:get', [threadId]))
      if (!isValid()) return
      // The session must carry the id asked for and come from a bot before it is cast and stored.
      if (session?.id !== threadId || session.source !== 'bot') throw new Error('The thread is not there')
      // Stored before the push, so the record is already there when the session screen is opened.
      remoteSessionStore.upsertDeviceSession(deviceId, deviceName, session as unknown as SessionRecord)
      // The route carries the companion as origin and the session and message the thread hangs on,
      // so that they travel along with the thread's own id.
      const origin = { resourceCollectionId: 'teammates', resourceKind: 'bot', resourceId: botId }
      const root = { resourceThreadRootSessionId: sessionId, resourceThreadRootClientId: rootClientId }
      push({
        pathname: '/sessions/[sessionId]',
        params: { sessionId: threadId, deviceId, deviceName, ...origin, ...root },
      })
    } catch {
      // A failure that arrives after the user has moved on stays silent.
      if (isValid()) showAlert({ title: t('groupChat.thread.title'), message: t('groupChat.thread.openFailed') })
    } finally {
      // Clears its own mark only. If another opening has begun under a new token, that one stays
      // marked.
      setOpeningAs((own) => (own === token ? null : own))
    }
  })
  const busy = isOpening || !list.online || !controlsReady || !active
  // Memoized so that the object keeps its identity while threads, avatar, busy and open stay the
  // same. The wrapper drops the promise, as callers expect nothing back.
  const value = useMemo(
    () => ({ threads, avatar, busy, open: (message: NormalizedMessage) => void open(message) }),
    [threads, avatar, busy, open],
  )
  return isOffered ? value : undefined
}

/** Under the message on which a thread hangs. */
export function CompanionThreadSummary({ message, topics }: { message: NormalizedMessage; topics: CompanionThreads }) {
  // Uses the same clientIdOf as the opening does, so summary and opening agree on the message.
  const thread = topics.threads.get(clientIdOf(message))
  if (!thread) return null
  const { replyCount, lastReplyAt, rootClientId } = thread
  return (
    <ChatThreadSummary
      avatars={topics.avatar ? [topics.avatar] : []}
      {...{ replyCount, lastReplyAt }}
      onPress={() => topics.open(message)}
      testID={`companion.thread.${rootClientId}`}
    />
  )
}

interface RootProps {
  deviceId: string
  rootSessionId: string
  rootClientId: string
  companionName: string
  enabled: boolean
}

/** The message on which the open thread hangs. */
export function CompanionThreadRoot({ deviceId, rootSessionId, rootClientId, companionName, enabled }: RootProps) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const around = [rootSessionId, rootClientId, { radius: 0 }]
  const read = useRemoteCompanionQuery<MessageRow[]>(deviceId, 'local-db:messages:around-client-id', around, {
    enabled,
  })
  const rows = Array.isArray(read.value) ? read.value : null
  // Rows are normalized first, then matched by client id and kind; the kind test passes over other
  // entries that carry the same client id.
  const root = useMemo(() => {
    const messages = rows ? normalizeRemoteMessages(rows, { sessionSource: 'bot' }) : []
    return messages.find(({ source, kind }) => source.clientId === rootClientId && /^(user|assistant)$/.test(kind))
  }, [rows, rootClientId])
  const note = { ...textStyles.footnote, color: colors.textSecondary }
  // Tells "not there" from "not yet". An empty list leaves root undefined but counts as ended, so
  // the note says unavailable; before any rows or error it says loading.
  const hasEnded = rows !== null || read.error
  return (
    <View style={{ gap: spacing.xs }} testID="companion.thread.root">
      {root ? (
        <>
          <Text style={{ ...textStyles.bodySmall, fontWeight: fontWeight.semibold, color: colors.textPrimary }}>
            {root.kind === 'user' ? t('groupChat.groupSettings.you') : companionName}
          </Text>
          <BotGroupMarkdownText
            readOnly
            richContent
            messageKey={root.key}
            content={root.body}
            authorKind={root.kind === 'user' ? 'user' : 'bot'}
          />
          {root.attachments?.map(({ name }) => (
            <Text key={name} numberOfLines={1} style={note}>
              {name}
            </Text>
          ))}
        </>
      ) : (
        <Text style={note}>{t(`groupChat.thread.${hasEnded ? 'sourceUnavailable' : 'sourceLoading'}`)}</Text>
      )}
      <LabelledRule text={t('groupChat.thread.replies')} />
    </View>
  )
}
