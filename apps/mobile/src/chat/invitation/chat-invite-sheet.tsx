/*
 * Shows the invitation sheet and passes what the user does to a ChatInviteModel. The model's
 * status decides everything visible: faceOf turns it into title, message and button, and the
 * button names the model method that it calls. A join goes the long way round: the model asks to
 * close, the sheet disappears, and only then is the group reported. Sheets opened without a link
 * also offer a text field and a way back to it.
 */
import { useEffect, useMemo, useRef } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { readMoment } from '@/lib/read-record'
import { useSteadyCallback } from '@/lib/use-steady-callback'
import { useStore } from '@/lib/use-store'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { ContextSheetTextField } from '@/ui/context-sheet/context-sheet-text-field'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { Text } from '@/ui/text/text'
import { useChatClient } from '../client/use-chat-client'
import { ChatInviteAvatar } from './chat-invite-avatar'
import { ChatInviteModel, type ChatInviteStatus } from './chat-invite-model'
import { resolveChatInviteShare } from './invite-shares'

interface SheetProps {
  visible: boolean
  /** Missing when the user opened the sheet to write one. */
  link: string | undefined
  /** What the user wrote, when the sheet comes back after a change of account. */
  manualLink: string | undefined
  /** The sheet goes for a moment only: the same invitation is read again when it is back. */
  retainTargetWhenHidden: boolean
  hasOtherInvitation: boolean
  /**
   * Gets undefined when the user goes back to the field to enter another link.
   */
  onTargetChange(link: string | undefined): void
  onClose(): void
  /**
   * Called after the sheet has finished closing, and only if a group was joined.
   */
  onJoined(groupId: string): void
}

/** Asks the user whether they want to join a group, and opens it once they are in. */
export function ChatInviteSheet(props: SheetProps) {
  const { visible, link, manualLink, retainTargetWhenHidden, hasOtherInvitation } = props
  const styles = useThemedStyles(createStyles)
  const { t, language } = useTranslation()
  const text = (key: string, values?: object) => t(`groupChat.invitation.${key}`, { ...values })
  const account = useChatClient()
  // The model is rebuilt when one of its dependencies changes, which would lose the invitation in
  // progress. The callbacks therefore have to stay the same function from render to render.
  const onTarget = useSteadyCallback(props.onTargetChange)
  const onClose = useSteadyCallback(props.onClose)
  const model = useMemo(
    () => new ChatInviteModel({ account, resolveShare: resolveChatInviteShare, onTarget, onClose }),
    [account, onTarget, onClose],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: what the user wrote is asked for when the sheet comes
  useEffect(() => {
    if (!visible) return undefined
    // An empty manualLink becomes undefined, so show falls back on the target that the model still
    // holds, or on the empty field.
    model.show(link ?? (manualLink || undefined))
    return () => model.hide(retainTargetWhenHidden)
  }, [model, visible, link])
  const status = useStore(model.status)
  const input = useStore(model.input)
  const wasManual = useRef(link === undefined)
  // Frozen while the sheet is hidden, so that a link that changes meanwhile doesn't swap the field
  // in or out during closing.
  if (visible) wasManual.current = link === undefined
  const { phase, error, preview } = status
  // A format error leaves the field in place for correction, but only if the user typed the link.
  // For a link from elsewhere the same error gets a title and a close button.
  const isInput = wasManual.current && (phase === 'input' || error === 'format')
  const face = faceOf(status, isInput, text)
  // Members see no end date, since the expiry no longer concerns them.
  const until = preview?.joined ? null : readMoment(preview?.expiresAt ?? undefined)
  return (
    <CompanionSheet
      visible={visible}
      title={text('title')}
      preventDismiss={phase === 'joining'}
      onClose={() => model.close()}
      onClosed={() => {
        // Waits for the sheet to be gone before the group opens. takeJoined also clears the group,
        // so a second call reports nothing, and it yields null when the user merely closed the
        // sheet.
        const groupId = model.takeJoined()
        if (groupId) props.onJoined(groupId)
      }}
      testID="groupInvite"
    >
      <View style={styles.content}>
        {preview && phase !== 'error' ? (
          <>
            <ChatInviteAvatar avatar={preview.avatar ?? null} members={preview.memberAvatars ?? []} />
            <Text style={styles.name} testID="groupInvite.name">
              {preview.name}
            </Text>
            <Text style={styles.note}>
              {[
                preview.inviterName && text('from', { name: preview.inviterName }),
                preview.memberCount !== undefined && text('memberCount', { count: preview.memberCount }),
              ]
                .filter(Boolean)
                .join(' · ')}
            </Text>
          </>
        ) : null}
        {phase === 'reading' ? <RemoteListSyncingPlaceholder /> : null}
        {face.title ? (
          <Text accessibilityLiveRegion="polite" style={styles.name} testID="groupInvite.state">
            {face.title}
          </Text>
        ) : null}
        {face.message ? <Text style={styles.note}>{face.message}</Text> : null}
        {until !== null ? (
          <Text style={styles.note}>
            {text('until', {
              date: new Date(until).toLocaleString(language, { dateStyle: 'medium', timeStyle: 'short' }),
            })}
          </Text>
        ) : null}
        {hasOtherInvitation ? <Text style={styles.note}>{text('otherInvitation')}</Text> : null}
      </View>
      {isInput ? (
        <ContextSheetTextField
          autoFocus
          accessibilityLabel={text('link')}
          onChange={(value) => model.setInput(value)}
          placeholder={text('link')}
          testID="groupInvite.input"
          value={input}
        />
      ) : null}
      {face.label ? (
        <MainWindowActionButton
          action={{
            ...{ label: face.label, tone: 'primary', busy: phase === 'joining', testID: 'groupInvite.primary' },
            disabled: isInput && input.trim() === '',
            // Looked up by name at the time of the press, so each name in Face's press must be a
            // public method of the model that works without arguments.
            onPress: () => model[face.press](),
          }}
        />
      ) : null}
      {wasManual.current && !isInput && phase !== 'joining' ? (
        <MainWindowActionButton
          action={{ label: text('otherLink'), onPress: () => model.edit() }}
          style={{ marginTop: spacing.sm }}
        />
      ) : null}
    </CompanionSheet>
  )
}

interface Face {
  title?: string
  message?: string
  label?: string
  /**
   * Required even where there is no label; without a label no button appears, and the value goes
   * unused.
   */
  press: 'read' | 'accept' | 'retry' | 'close'
}

/**
 * The order of the cases counts. The field comes first because it covers two phases, 'input' and
 * 'error' with a format error, which would otherwise be caught further down.
 */
function faceOf({ phase, error, preview }: ChatInviteStatus, isInput: boolean, text: (key: string) => string): Face {
  if (isInput)
    return {
      ...{ title: text('join'), message: text(error === 'format' ? 'errors.format' : 'joinDescription') },
      ...{ label: text('previewInvite'), press: 'read' },
    }
  // 'input' without a field is the short time before the effect has called show with the link, so
  // it already looks like loading.
  if (phase === 'reading' || phase === 'input') return { title: text('loadingInvite'), press: 'close' }
  // The button stays as a busy one. Pressing it would do nothing anyway, as the model refuses a
  // second run while one is under way.
  if (phase === 'joining') return { label: text('joining'), press: 'accept' }
  // Both buttons call accept; for a member the model skips the request and goes straight to the
  // group.
  if (phase === 'preview')
    return preview?.joined
      ? { message: text('alreadyMember'), label: text('openGroup'), press: 'accept' }
      : { label: text('accept'), press: 'accept' }
  const kind = error ?? 'network'
  const told = {
    title: text(`titles.${kind}`),
    message: text(kind === 'format' ? 'externalFormatError' : `errors.${kind}`),
  }
  // Has its own label, because this retry repeats the acceptance, while the one below reads the
  // invitation again.
  if (kind === 'uncertain') return { ...told, label: text('retryAccept'), press: 'retry' }
  // Trying the same link again cannot help with these three, so the button closes the sheet.
  // 'forbidden', 'auth' and 'network' may pass and offer another attempt.
  const isFinal = kind === 'invalid' || kind === 'expired' || kind === 'format'
  return {
    ...told,
    ...(isFinal ? { label: text('close'), press: 'close' } : { label: text('retryInvite'), press: 'retry' }),
  }
}

const createStyles = (colors: Palette) =>
  ({
    content: { alignItems: 'center', gap: spacing.sm, paddingVertical: spacing.lg },
    name: { ...textStyles.title, fontWeight: fontWeight.semibold, textAlign: 'center', color: colors.textPrimary },
    note: { ...textStyles.bodySmall, textAlign: 'center', color: colors.textSecondary },
  }) as const
