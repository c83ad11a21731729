/*
 * Lays out the full composer: a strip, attachments, notices, the rich text field and a row of
 * buttons inside a resizable card. The text belongs to `draft` and the files to `attachments`,
 * while focus is the only state held here. Focus, something to send, editing, dictation or a drag
 * opens the card, and that one flag steers the padding, the settings row and the resize hook. The
 * field reports its height, scroll edge and drags to that hook, which returns the frame style.
 */
import { ArrowUp, Plus, Square } from 'lucide-react-native'
import { type ReactNode, useState } from 'react'
import { StyleSheet, View, type ViewStyle } from 'react-native'
import Animated from 'react-native-reanimated'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { MOBILE_COMPOSER_CONTROL_SIZE, MOBILE_COMPOSER_TOOL_GAP } from '@/ui/keyboard/composer-metrics'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { shouldShowMobileVoiceUi } from '@/voice/capture/capture'
import type { DictationControl } from '@/voice/use-dictation'
import { ComposerAttachmentSheet } from './attachments/composer-attachment-sheet'
import { ComposerAttachmentTray } from './attachments/tray/composer-attachment-tray'
import type { ComposerAttachments } from './attachments/use-composer-attachments'
import { useComposerPressFallback } from './controls/use-composer-press-fallback'
import type { LoadReference } from './document/document-editing'
import type { SessionDraft } from './drafts/session-draft'
import { ComposerRichInput } from './editor/composer-rich-input'
import { ResizableComposerInputRow } from './resize/resizable-composer-input-row'
import { useComposerDragOpen } from './resize/use-composer-drag-open'
import { useComposerResize } from './resize/use-composer-resize'
import { ComposerVoiceButton } from './voice/composer-voice-button'
import { ListeningCaret } from './voice/listening-caret'

interface ComposerCardProps {
  /** The task that is written to. */
  scope: string
  /**
   * Owns the document and the field's ref: the field reads through `current`, reports edits
   * through `take`, and is focused or blurred through `field`.
   */
  draft: SessionDraft
  /**
   * Feeds the tray, the error line, pasted images and the sheet; its `host` is rendered last in
   * the card.
   */
  attachments: ComposerAttachments
  /**
   * Passed straight to the rich field.
   */
  loadReference?: LoadReference
  placeholder: string
  disabled?: boolean
  /** There is something to send. */
  canSend: boolean
  /** It is on its way, and nothing of it can be taken back. */
  isSending?: boolean
  /**
   * Covers the text and the row of tools together. The strip, tray and notices are not subtracted
   * from it here.
   */
  maxHeight: number
  /**
   * Called by the send button and also by the field's submit, which has no `canSend` check in
   * between, so the button's disabled state is not the only gate a caller should count on.
   */
  onSend: () => void
  /** Given while the agent works. */
  onStop?: () => void
  /**
   * Turns the stop icon into a spinner and disables the button, so one stop request is not
   * followed by another.
   */
  isStopping?: boolean
  /** Above the text: what is being edited. */
  strip?: ReactNode
  /**
   * Holds the card open even when the field is empty and without focus.
   */
  isEditing?: boolean
  /** The sheet of what can be added is open. */
  isAdding: boolean
  /**
   * The card does not keep this state: the plus button asks for true, closing the sheet asks for
   * false, and the sheet follows once the caller passes the new `isAdding`.
   */
  onAddingChange: (isAdding: boolean) => void
  /** Settings of the run, beside the button that adds files. */
  tools?: ReactNode
  /** What else can be added, below photos and files. */
  additions?: ReactNode
  /** Given where the user may speak instead of typing. */
  dictation?: DictationControl | null
}

/**
 * The button row plus the gap above it. The same number limits the text's height and pads the open
 * card, so the two must change together or text would run under the buttons.
 */
const TOOLS_HEIGHT = MOBILE_COMPOSER_CONTROL_SIZE + spacing.sm

/** Where people write: one line while it rests, a card while somebody is at it. */
export function ComposerCard(props: ComposerCardProps) {
  // `isSending` and `isEditing` default to false; the other optional props stay undefined, and a
  // missing `onStop` is what marks the agent as idle.
  const {
    scope,
    draft,
    attachments,
    loadReference,
    placeholder,
    disabled,
    canSend,
    isSending = false,
    maxHeight,
    onSend,
    onStop,
    isStopping,
    strip,
    isEditing = false,
    isAdding,
    onAddingChange,
    tools,
    additions,
    dictation,
  } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Set by the field's `onFocusChange`, so it follows the real focus and not the calls to `focus`
  // or `blur` made below.
  const [isFocused, setFocused] = useState(false)
  // Reasons to stay open that do not depend on a drag. Someone who types a line and then leaves
  // the field still has `canSend`, so the card does not fold over unsent text.
  const isSettled = isFocused || canSend || isEditing || dictation?.isActive === true
  // The drag hook needs to know whether the card is open already, and gets a way to focus the
  // field. The ref is read when the callback runs, since the field may not be mounted yet.
  const opening = useComposerDragOpen(isSettled, () => draft.field.current?.focus())
  // Needs both a dictation control and a device where voice is shown. It governs the voice button
  // and the room kept for it, while dictation errors and notices appear regardless.
  const canSpeak = dictation && shouldShowMobileVoiceUi()
  // A drag can open the card before the field has focus, so it is added here and kept out of
  // `isSettled`, which feeds the drag hook itself.
  const isOpen = isSettled || opening.composerDragOpen
  // The tools row is taken off the limit because it lies over the card's bottom padding: a
  // `maxHeight` of 300 leaves 300 minus `TOOLS_HEIGHT` for text.
  const resize = useComposerResize({
    scope,
    maxHeight: maxHeight - TOOLS_HEIGHT,
    toolsHeight: TOOLS_HEIGHT,
    isOpen,
    disabled,
    onDragOpenChange: opening.handleComposerDragOpenChange,
    onDragOpenCommit: opening.handleComposerDragOpenCommit,
    // Dropping focus lets the card rest again, unless sendable text, editing or dictation still
    // holds it open.
    onSnapToAuto: () => draft.field.current?.blur(),
  })
  // Send and stop share one place. Stop appears only when `onStop` is given and nothing can be
  // sent, so text written during a run brings the send button back. While sending, the arrow
  // becomes a spinner and files can no longer be removed.
  return (
    <ResizableComposerInputRow resize={resize} cardActive={isOpen} grabberTestID="composer.grabber" style={styles.card}>
      {strip}
      <ComposerAttachmentTray {...attachments.tray} removeDisabled={isSending} testIDPrefix="session" />
      {attachments.error ? <Text style={styles.error}>{attachments.error}</Text> : null}
      {dictation?.error ? (
        <Text accessibilityRole="alert" style={styles.error} testID="composer.voiceError">
          {dictation.error}
        </Text>
      ) : null}
      {dictation?.isFiltering ? (
        <Text accessibilityLiveRegion="polite" style={styles.notice} testID="composer.speakerFiltered">
          {t('composer.voice.othersFiltered')}
        </Text>
      ) : null}
      <View style={isOpen ? styles.open : [styles.closed, canSpeak && styles.besideVoice]}>
        <Animated.View ref={resize.textFrame} style={resize.frameStyle}>
          <ComposerRichInput
            ref={draft.field}
            getDocument={draft.current}
            onChangeDocument={draft.take}
            placeholder={placeholder}
            disabled={disabled}
            onContentHeight={resize.setContentHeight}
            onScrollEdge={resize.setTextScrollEdge}
            onDrag={resize.followPage}
            onSubmit={onSend}
            onFocusChange={setFocused}
            onPasteImages={attachments.addPastedImages}
            onPasteImagesLoading={attachments.beginPaste}
            onPasteImagesLoadFailed={attachments.failPaste}
            loadReference={loadReference}
            testID="composer.input"
          />
          {dictation?.state === 'listening' ? <ListeningCaret source={draft.source} placeholder={placeholder} /> : null}
        </Animated.View>
        <View style={[styles.tools, isOpen ? null : styles.closedTools]} pointerEvents="box-none">
          <Touchable
            accessibilityLabel={t('composer.attachments.add')}
            disabled={disabled}
            hitSlop={5}
            onPress={() => onAddingChange(true)}
            style={[styles.button, styles.plain]}
            testID="composer.add"
          >
            <Plus size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
          </Touchable>
          <View style={styles.settings} pointerEvents="box-none">
            {isOpen ? tools : null}
          </View>
          {canSpeak ? <ComposerVoiceButton dictation={dictation} disabled={disabled} /> : null}
          {canSend || !onStop ? (
            <Touchable
              accessibilityLabel={t('composer.send')}
              accessibilityState={{ busy: isSending }}
              disabled={!canSend || disabled}
              hitSlop={5}
              onPress={onSend}
              style={[styles.button, canSend && styles.ready]}
              testID="composer.send"
            >
              {isSending ? (
                <Spinner size={iconSize.md} />
              ) : (
                <ArrowUp
                  size={iconSize.md}
                  strokeWidth={iconStroke.medium}
                  color={canSend ? colors.ctaText : colors.textSecondary}
                />
              )}
            </Touchable>
          ) : (
            <StopButton onPress={onStop} isStopping={isStopping} />
          )}
        </View>
      </View>
      <ComposerAttachmentSheet visible={isAdding} onClose={() => onAddingChange(false)} attachments={attachments}>
        {additions}
      </ComposerAttachmentSheet>
      {attachments.host}
    </ResizableComposerInputRow>
  )
}

/**
 * A component of its own because the press fallback is a hook: the card draws this button only at
 * times, and hooks may not be called conditionally.
 */
function StopButton({ onPress, isStopping }: { onPress: () => void; isStopping: boolean | undefined }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  return (
    <Touchable
      accessibilityLabel={t('composer.stop')}
      accessibilityState={{ busy: isStopping }}
      disabled={isStopping}
      hitSlop={5}
      {...useComposerPressFallback(onPress)}
      style={styles.button}
      testID="session.stopButton"
    >
      {isStopping ? (
        <Spinner size={iconSize.md} />
      ) : (
        <Square size={iconSize.sm} fill={colors.textPrimary} color={colors.textPrimary} />
      )}
    </Touchable>
  )
}

// The tools lie over the same box in both forms: the field keeps its place in the tree, and with it its page.
const OVER_BOTTOM: ViewStyle = { position: 'absolute', left: 0, right: 0, bottom: 0 }
/**
 * The width one button takes from the resting line, gap included. The closed form pads both sides
 * by it, and doubles the right side when the voice button stands beside send.
 */
const BESIDE = MOBILE_COMPOSER_CONTROL_SIZE + MOBILE_COMPOSER_TOOL_GAP

/**
 * Open, the tools sit in the bottom padding below the text. Closed, `top: 0` stretches their row
 * over the whole line so that the buttons centre on it. `settings` keeps its flex when empty,
 * which holds the right-hand buttons at the edge.
 */
const createStyles = (colors: Palette) =>
  ({
    card: {
      gap: spacing.sm,
      paddingHorizontal: 10,
      paddingVertical: 10,
      borderRadius: 27,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
      boxShadow: `0 8px 24px ${colors.floatingShadow}`,
    },
    open: { paddingHorizontal: spacing.xs, paddingBottom: TOOLS_HEIGHT },
    closed: { paddingHorizontal: BESIDE, minHeight: MOBILE_COMPOSER_CONTROL_SIZE, justifyContent: 'center' },
    besideVoice: { paddingRight: 2 * BESIDE },
    tools: { ...OVER_BOTTOM, flexDirection: 'row', alignItems: 'center', gap: MOBILE_COMPOSER_TOOL_GAP },
    closedTools: { top: 0 },
    settings: { flex: 1, flexDirection: 'row', gap: MOBILE_COMPOSER_TOOL_GAP, minWidth: 0 },
    notice: { ...textStyles.footnote, color: colors.textSecondary, paddingHorizontal: spacing.xs },
    error: { ...textStyles.footnote, color: colors.errorText, paddingHorizontal: spacing.xs },
    button: {
      width: MOBILE_COMPOSER_CONTROL_SIZE,
      height: MOBILE_COMPOSER_CONTROL_SIZE,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    plain: { backgroundColor: 'transparent' },
    ready: { backgroundColor: colors.cta },
  }) as const
