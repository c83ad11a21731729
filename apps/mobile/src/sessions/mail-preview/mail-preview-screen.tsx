/*
 * Shows the mail behind a link in a conversation, with its thread, any draft of an answer, and
 * buttons to reply. The route's parameters say which computer, session and address to read; the
 * hook reads the mail and reports failure or being offline, and the thread gets the same hook's
 * `read` and the shared picture fetcher. Replying doesn't write a mail here: it puts a quote into
 * the session's draft and goes back to that session. Choosing another provider changes the hook's
 * input.
 */
import { useLocalSearchParams, useRouter } from 'expo-router'
import { type ComponentRef, useEffect, useMemo, useRef, useState } from 'react'
import { ScrollView, View } from 'react-native'
import { SafeAreaView } from 'react-native-safe-area-context'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { accountMediaCache } from '@/files/transfers/account-media-cache'
import { useRemoteFiles } from '@/files/transfers/use-remote-files'
import { useTranslation } from '@/i18n/use-translation'
import type { FetchMailPicture } from '@/plugins/mail/use-mail-pictures'
import { usePluginFormStyles } from '@/plugins/plugin-form-styles'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { ActionPill } from '@/ui/buttons/choice-buttons'
import { SimpleStackHeader } from '@/ui/navigation/simple-stack-header'
import { useGuardedBack } from '@/ui/navigation/use-guarded-back'
import { Text } from '@/ui/text/text'
import { centredColumn } from '@/ui/window/centred-column'
import { addQuoteToDraft } from '../composer/drafts/add-path-to-draft'
import { createSessionMedia } from '../session-screen/files/session-media'
import { DraftEditor } from './draft-editor'
import { MailThread } from './mail-thread'
import { useLinkedMail } from './use-linked-mail'

/**
 * These words also end the translation keys for the buttons and for the first line of the quote,
 * so a new one needs its text there.
 */
const REPLIES = ['reply', 'replyAll', 'forward'] as const
/**
 * A route parameter can be missing or come as a list; both become an empty string.
 */
const text = (value: unknown) => (typeof value === 'string' ? value : '')
/**
 * Empty parts go before joining, so a mail without a subject leaves no dangling separator.
 */
const joined = (parts: readonly string[], between: string) => parts.filter(Boolean).join(between)

/** A mail that a conversation links to. */
export function MailPreviewScreen() {
  const params = useLocalSearchParams()
  const [deviceId, sessionId, url] = [text(params.deviceId), text(params.sessionId), text(params.url)]
  // Serves both as the target for going back and as the place a reply leads to.
  const task = { pathname: '/sessions/[sessionId]', params: { sessionId, deviceId } } as const
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const formStyles = usePluginFormStyles()
  const router = useRouter()
  const onBack = useGuardedBack(task)
  const fetchPicture = useMailFiles(deviceId, sessionId)
  // Undefined until the reader picks one; the choice is offered only when there is more than one
  // provider.
  const [provider, setProvider] = useState<string>()
  const { mail, hasFailed, isOnline, retry, read } = useLinkedMail({ deviceId, sessionId }, url, provider)
  const message = mail?.message ?? null
  const list = useRef<ComponentRef<typeof ScrollView>>(null)
  // The id of the mail that was already scrolled to. A ref, because changing it must not draw the
  // screen again.
  const scrolledTo = useRef<string | null>(null)

  // The quote is written and awaited before leaving, so the composer is not brought up ahead of
  // it. If writing fails, the screen stays.
  const reply = async (kind: (typeof REPLIES)[number]) => {
    if (!message) return
    const { subject, from, date } = message
    // Three lines at most: what to do and the subject, the sender and the date, then the link.
    // With sender and date both empty, the middle line falls away.
    const lines = [joined([t(`plugins.mailReader.quote.${kind}`), subject], ' · '), joined([from, date], ' · '), url]
    await addQuoteToDraft(sessionId, joined(lines, '\n'))
    // The time makes the key a new one, so that a second reply asks for the focus again although
    // the route is otherwise the same.
    router.dismissTo({ ...task, params: { ...task.params, focusComposerRequestKey: String(Date.now()) } })
  }
  const showOpened = (y: number) => {
    // Scrolls once for each opened mail, so later layout changes don't pull the reader back. A
    // position of 0 is not remembered, which lets a later layout with a real offset still count.
    if (!message || scrolledTo.current === message.messageId || y === 0) return
    scrolledTo.current = message.messageId
    // Put off until the current layout callback has returned.
    setTimeout(() => list.current?.scrollTo({ y, animated: false }), 0)
  }
  // A failure comes first, with its own reason if the mail gives one; being offline is told only
  // when nothing has failed. The result is the end of a translation key.
  const state = hasFailed ? (mail?.reason ?? 'failed') : isOnline ? 'loading' : 'offline'
  return (
    <SafeAreaView style={styles.screen} testID="mailPreview.screen">
      <SimpleStackHeader onBack={onBack} title={message?.subject || t('plugins.mailReader.title')} />
      <ScrollView ref={list} contentContainerStyle={styles.content} keyboardShouldPersistTaps="handled">
        {mail && mail.providers.length > 1 ? (
          <View style={styles.choices}>
            {mail.providers.map(({ id, name }) => (
              <ActionPill key={id} label={name} onPress={() => setProvider(id)} />
            ))}
          </View>
        ) : null}
        {message ? (
          <MailThread
            key={message.messageId}
            fetchPicture={fetchPicture}
            onSelectedLayout={showOpened}
            opened={message}
            read={read}
          />
        ) : (
          <View style={styles.notice}>
            <Text style={formStyles.hint}>{t(`plugins.mailReader.${state}`)}</Text>
            {hasFailed ? <ActionPill label={t('plugins.mailReader.retry')} onPress={retry} /> : null}
          </View>
        )}
        {mail?.draftCallId ? (
          <DraftEditor
            callId={mail.draftCallId}
            deviceId={deviceId}
            fetchPicture={fetchPicture}
            sessionId={sessionId}
          />
        ) : null}
      </ScrollView>
      {message ? (
        <View style={styles.replies}>
          {REPLIES.map((kind) => (
            <MainWindowActionButton
              key={kind}
              grow
              action={{ label: t(`plugins.mailReader.quote.${kind}`), onPress: () => void reply(kind) }}
              density="compact"
            />
          ))}
        </View>
      ) : null}
    </SafeAreaView>
  )
}

/** Pictures that came with mails, as long as the screen is open. */
function useMailFiles(deviceId: string, sessionId: string): FetchMailPicture {
  const { objects, transport } = useRemoteFiles({ deviceId, sessionId, workdir: '' })
  const media = useMemo(
    () =>
      createSessionMedia({
        ...{ deviceId, objects, fetchRemoteMedia: transport.fetchRemoteMedia },
        // The account is looked up when the cache is opened, not when the screen is drawn.
        openCache: () => accountMediaCache(getMobileAuthOwner().accountKey),
      }),
    [deviceId, objects, transport],
  )
  // `release` is returned as the effect's cleanup: it runs when the screen closes or when another
  // media object takes this one's place.
  useEffect(() => media.release, [media])
  // Stays the same function as long as `media` does, so the picture hooks that receive it see no
  // change on an ordinary render. The caller's signal is passed on so that it can abort a fetch.
  return useMemo(
    () => async (url, signal) => (await media.resolve({ kind: 'image', url, thumbnail: true }, { signal })).url,
    [media],
  )
}

const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    content: { ...centredColumn, padding: spacing.lg, gap: spacing.lg },
    choices: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm },
    notice: { alignItems: 'center', gap: spacing.md, paddingVertical: spacing.xxl },
    replies: {
      ...centredColumn,
      flexDirection: 'row',
      gap: spacing.sm,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.sm,
    },
  }) as const
