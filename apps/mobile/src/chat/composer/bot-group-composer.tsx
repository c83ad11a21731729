/*
 * Draws the input card of a group chat or one of its threads, with hints, errors, mention list and
 * quote around it, and hands finished messages to onSend. A send waits for uploads, reads the
 * text, claims the files, resolves the mentions and clears the draft before it hands everything
 * over. A failed handover gives text and files back, while the kept attempt lets a retry go out
 * under the same client id.
 */
import { X } from 'lucide-react-native'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { View } from 'react-native'
import type { BotGroupMentions } from 'tamber-shared/bot-groups/chat-data'
import { useTranslation } from '@/i18n/use-translation'
import { errorMessage, WordedError } from '@/lib/coded-error'
import { useStore } from '@/lib/use-store'
import { randomUuid } from '@/platform/device/crypto'
import { useComposerAttachments } from '@/sessions/composer/attachments/use-composer-attachments'
import { useConfirmLeaveWhileUploading } from '@/sessions/composer/attachments/use-confirm-leave-while-uploading'
import { ComposerCard } from '@/sessions/composer/composer-card'
import {
  composerDocumentHasContent,
  composerDocumentProjectedText,
} from '@/sessions/composer/document/composer-document'
import { useComposerDraft } from '@/sessions/composer/drafts/use-composer-draft'
import type { MobileAttachment } from '@/sessions/outbox/attachments/attachment-record'
import { useSessionShellLayout } from '@/sessions/session-screen/use-shell-layout'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { Touchable } from '@/ui/buttons/touchable'
import { playHaptic } from '@/ui/play-haptic'
import { Text } from '@/ui/text/text'
import { BotGroupQuote } from '../cards/bot-group-quote'
import { botGroupQuoteFromMessage } from '../cards/quotes'
import { useGroup, useGroupChat, useGroupScreen } from '../group-screen/group-screen-context'
import { botGroupComposerPlanState } from '../plans/plan-rules'
import { MentionPalette } from './mention-palette'
import { type BotGroupSendAttempt, nextBotGroupSendAttempt } from './send-attempt'
import { useTrackedMentions } from './use-tracked-mentions'

/** What the composer hands to the group. */
export interface BotGroupSendInput {
  text: string
  mentions: BotGroupMentions
  /** The same as long as the same message is tried. */
  clientId: string
  division: boolean
  alsoSendToMain?: boolean
  attachments: readonly MobileAttachment[]
}

/**
 * The thread id is part of the key, so threads of one group do not share a draft: device "d1",
 * group "g1" and thread "t9" give "group:d1:g1:t9".
 */
export const groupDraftScope = ({
  deviceId,
  groupId,
  threadRootId,
}: Record<'deviceId' | 'groupId' | 'threadRootId', string>) => ['group', deviceId, groupId, threadRootId].join(':')

/** Where people write to the group. What is written stays until the group has it. */
export function BotGroupComposer({ onSend }: { onSend: (input: BotGroupSendInput) => Promise<void> }) {
  const { t } = useTranslation()
  const { place, quoted } = useGroupScreen()
  const scope = groupDraftScope(place)
  const members = useGroup((group) => group.members)
  const canCallAllBots = useGroup((group) => group.supportsMentionAudiences === true)
  // Dissolved wins over archived when both hold. The key does double duty: it picks the
  // placeholder text and, when set, disables the card and blocks sending.
  const closedKey = useGroup((group) => (group.dissolvedAt ? 'dissolved' : group.archived ? 'archived' : ''))
  const upload = useGroupChat((chat) => chat.uploadAttachment)
  const server = useGroupChat((chat) => chat.server)
  // Being offline does not block sending as long as the chat can queue.
  const canQueue = useGroupChat((chat) => chat.canQueue || chat.online)
  const quote = useStore(quoted)
  const [error, setError] = useState<string | null>(null)
  const draft = useComposerDraft(scope, setError)
  // Throws only when it is called for a file, so the composer can be drawn while the chat offers
  // no upload function.
  const toService = useCallback(
    async (file: { uri: string; name: string; size: number; mimeType?: string }, signal: AbortSignal) => {
      if (!upload) throw new WordedError(t('groupChat.errors.serviceUnavailable'))
      return { ...(await upload(file, signal)) }
    },
    [upload, t],
  )
  const attachments = useComposerAttachments({ scope, deviceId: place.deviceId, ...(server && { upload: toService }) })
  const mentions = useTrackedMentions(draft, members, canCallAllBots)
  const hasText = useStore(
    useMemo(() => ({ get: draft.source.getSnapshot, subscribe: draft.source.subscribe }), [draft]),
    ({ document }) => composerDocumentHasContent(document),
  )
  const [isSending, setSending] = useState(false)
  const [isAdding, setAdding] = useState(false)
  const [alsoToMain, setAlsoToMain] = useState(false)
  const { composerMaxHeight, paletteMaxHeight } = useSessionShellLayout()
  // State set by setSending shows up with the next render. The ref is read at once, so a second
  // press before that render stops at the top of send.
  const sending = useRef(false)
  // Kept after a failed send and emptied after a successful one, so writing the same text twice
  // makes two messages while a retry stays one.
  const attempt = useRef<BotGroupSendAttempt | null>(null)
  const uploadsSettled = useUploadsSettled(attachments)
  const hasGivenUp = useConfirmLeaveWhileUploading(isSending && attachments.isUploading)

  const send = async () => {
    if (sending.current) return
    sending.current = true
    setSending(true)
    setError(null)
    // Should the app end now, the text is found in its place: the stored draft goes once the group has the message.
    const resume = draft.hold()
    try {
      // Any failed file stops the send here, before anything is claimed or cleared, so text and
      // files stay as they are. The finally block still runs.
      const failed = await uploadsSettled()
      if (failed > 0 || (await hasGivenUp())) return
      // The field is asked first, since it may hold input the draft has not received yet. Without
      // a mounted field the draft's own document is used.
      const document = await (draft.field.current?.flushDocument() ?? draft.current())
      const text = composerDocumentProjectedText(document).trim()
      const claimed = attachments.claim()
      const files = claimed.readyAttachments
      // Spaces alone trim to nothing, so without a ready file nothing goes out, and the claim on
      // the attachments is given back.
      if (!text && files.length === 0) return claimed.release()
      playHaptic('commit')
      // Comes before clearSent, because a change of the draft text makes the mention hook drop
      // picks that the new text no longer contains.
      const called = mentions.resolve(text)
      const ids = files.map(({ id }) => id)
      // Text, file ids in their order, mentions and quote decide whether this is the earlier
      // attempt again. "Hello" sent once more after a failure keeps its id, while "Hello!" gets a
      // new one.
      attempt.current = nextBotGroupSendAttempt(attempt.current, text, false, randomUuid, ids, called, quoted.get()?.id)
      draft.clearSent()
      try {
        const { clientId } = attempt.current
        // The switch counts in threads only; a message to the main chat goes without the field.
        const isForAll = place.threadRootId !== '' && alsoToMain
        await onSend({
          ...{ text, mentions: called, clientId, division: false, attachments: files },
          ...(isForAll && { alsoSendToMain: true }),
        })
        // Only a resolved onSend makes the claim final. A rejection skips to the catch, which
        // frees the files and restores the document.
        claimed.commit()
        attempt.current = null
        setAlsoToMain(false)
      } catch {
        claimed.release()
        draft.putBack(document)
      }
    } catch (failure) {
      // Reached by failures before the handover, such as a field that cannot be flushed; a
      // rejected onSend ends in the inner catch. Only worded errors show their own text.
      setError(failure instanceof WordedError ? errorMessage(failure) : t('session.screen.inputSyncFailed'))
    } finally {
      // Runs on every way out, the early returns included. The hold ends before the flush, so that
      // the flush meets the draft as it now stands, cleared or put back.
      resume()
      void draft.flush()
      sending.current = false
      setSending(false)
    }
  }
  const strip = (
    <>
      {quote ? <QuoteStrip onCancel={() => quoted.set(null)} /> : null}
      {place.threadRootId && hasText ? <AlsoToMain value={alsoToMain} onChange={setAlsoToMain} /> : null}
    </>
  )
  return (
    <>
      <PlanHint />
      <ErrorLine text={error} />
      <MentionPalette
        {...{ draft, members, canCallAllBots, mentions }}
        deviceId={place.deviceId}
        maxHeight={paletteMaxHeight}
      />
      <ComposerCard
        scope={scope}
        draft={draft}
        attachments={attachments}
        placeholder={
          closedKey
            ? t(`groupChat.errors.${closedKey}`)
            : t(`groupChat.composer.${place.threadRootId ? 'reply' : 'placeholder'}`)
        }
        canSend={(hasText || attachments.count > 0) && canQueue && !isSending && !closedKey}
        disabled={closedKey !== ''}
        maxHeight={composerMaxHeight}
        onSend={() => void send()}
        strip={strip}
        isEditing={quote !== null}
        isAdding={isAdding}
        onAddingChange={setAdding}
      />
    </>
  )
}

/** Resolves once nothing is on its way any more, to the number of files that failed. */
function useUploadsSettled({ isUploading, tray }: ReturnType<typeof useComposerAttachments>): () => Promise<number> {
  const failed = (tray.pendingUploads ?? []).filter((upload) => upload.failed).length
  // The returned function may wait across several renders, so it reads the figures through a ref
  // that each render rewrites. Values caught in its closure would be those of the render in which
  // send was pressed.
  const latest = useRef({ isUploading, failed })
  latest.current = { isUploading, failed }
  const waiting = useRef<(() => void)[]>([])
  useEffect(() => {
    // Taking the resolvers out of the list while calling them makes each run once, also when
    // uploads start and stop again later.
    if (!isUploading) for (const go of waiting.current.splice(0)) go()
  }, [isUploading])
  return async () => {
    // With nothing uploading it goes on at once. If one of three files fails, the count read after
    // the wait is 1 and the send stops.
    if (latest.current.isUploading) await new Promise<void>((resolve) => waiting.current.push(resolve))
    return latest.current.failed
  }
}

function ErrorLine({ text }: { text: string | null }) {
  const styles = useThemedStyles(createStyles)
  return text ? (
    <Text accessibilityRole="alert" style={styles.error}>
      {text}
    </Text>
  ) : null
}

/** What whoever writes now should know of the plan. */
function PlanHint() {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { place } = useGroupScreen()
  const hint = useGroup(({ plans = [], replyMode }) => {
    // The last open plan in the list counts: of a running and a proposed one, in this order, the
    // proposed one is taken. With none, open is undefined and the rules get only replyMode to go
    // by.
    const open = plans.findLast(({ status }) => ['proposed', 'running', 'waiting'].includes(status))
    const state = botGroupComposerPlanState(open, replyMode)
    if (!state) return ''
    const name = 'botName' in state ? state.botName : ''
    return t(`groupChat.composer.plan.${state.kind}${name ? 'By' : ''}`, { name })
  })
  return hint && !place.threadRootId ? (
    <Text numberOfLines={1} style={styles.hint}>
      {hint}
    </Text>
  ) : null
}

function QuoteStrip({ onCancel }: { onCancel: () => void }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const message = useStore(useGroupScreen().quoted)
  if (!message) return null
  return (
    <View style={styles.strip} testID="botGroup.composer.quote">
      <View style={{ flex: 1 }}>
        <BotGroupQuote display={{ ...botGroupQuoteFromMessage(message), state: 'live' }} />
      </View>
      <Touchable
        accessibilityLabel={t('devices.common.cancel')}
        hitSlop={12}
        onPress={onCancel}
        testID="botGroup.composer.cancelQuote"
      >
        <X size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      </Touchable>
    </View>
  )
}

function AlsoToMain({ value, onChange }: { value: boolean; onChange: (value: boolean) => void }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const label = t('groupChat.composer.alsoSendToMain')
  return (
    <View style={styles.strip}>
      <Text style={styles.option}>{label}</Text>
      <NativeSwitch
        accessibilityLabel={label}
        seedColor={colors.inputCaret}
        testID="botGroup.composer.alsoSendToMain"
        {...{ value }}
        onValueChange={onChange}
      />
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    strip: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      paddingHorizontal: spacing.xs,
      minHeight: 36,
    },
    option: { ...textStyles.footnote, flex: 1, color: colors.textSecondary },
    hint: {
      ...textStyles.footnote,
      color: colors.textSecondary,
      paddingHorizontal: spacing.lg,
      paddingBottom: spacing.sm,
    },
    error: {
      ...textStyles.footnote,
      color: colors.errorText,
      paddingHorizontal: spacing.lg,
      paddingBottom: spacing.sm,
    },
  }) as const
