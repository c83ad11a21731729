/*
 * Lays out the screen for a new task and ties its parts together. The choices come first, since
 * worktree, attachments, dictation and sending all take the computer from them; the text draft is
 * then shared by recovery, suggested words, dictation and the composer card. Sending runs through
 * `useBeginTask`, whose `startedAt` locks the controls until it is null again. Problems from all
 * these parts end up in one notice above the composer.
 */
import { useIsFocused } from 'expo-router'
import { useCallback, useEffect, useRef, useState } from 'react'
import { useWindowDimensions, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useIsDeviceWithinReach } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { NEW_TASK_DESTINATION } from '@/incoming-shares/share-batches'
import { useStore } from '@/lib/use-store'
import { PluginUiEnablePrompt } from '@/plugins/management/ui-enable-prompt'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { ScreenHeader } from '@/ui/navigation/screen-header'
import { useGuardedBack } from '@/ui/navigation/use-guarded-back'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'
import { Text } from '@/ui/text/text'
import { usePaneViewport } from '@/ui/window/pane-viewport'
import { useComposerAttachments } from '../../composer/attachments/use-composer-attachments'
import { useConfirmLeaveWhileUploading } from '../../composer/attachments/use-confirm-leave-while-uploading'
import { useIncomingShareComposer } from '../../composer/attachments/use-incoming-share'
import { ComposerCard } from '../../composer/composer-card'
import { buildComposerTouchLayout } from '../../composer/composer-layout'
import { SlowSendNotice } from '../../composer/controls/slow-send-notice'
import { ComposerKeyboardAvoidingView } from '../../composer/dock/composer-frame'
import { composerDocumentHasContent, textComposerDocument } from '../../composer/document/composer-document'
import { useComposerDraft } from '../../composer/drafts/use-composer-draft'
import { ComposerPalette } from '../../composer/palettes/composer-palette'
import { useComposerDictation } from '../../composer/voice/use-composer-dictation'
import { buildMobileReadableViewportLayout, readableColumn } from '../../conversation-view/view-layouts'
import { useSessionShellLayout } from '../../session-screen/use-shell-layout'
import type { CreationRecord } from '../creation/creation-records'
import { useWorktreeChoice } from '../worktrees/use-worktree-choice'
import { NewSessionAdditions } from './new-session-additions'
import type { NewSessionParams } from './new-session-params'
import { NewSessionTools, type ToolSheet } from './new-session-tools'
import { NewTeamSheet } from './new-team-sheet'
import { useBeginTask } from './use-begin-task'
import { useInterruptedText } from './use-interrupted-text'
import { useNewSessionChoices } from './use-new-session-choices'
import { useRecoveredDraft } from './use-recovered-draft'
import { WorkplaceRows } from './workplace-rows'

/** The composer of new tasks; a text that comes back keeps that of the task it was written for. */
const SCOPE = 'new-session'

interface FormProps {
  params: NewSessionParams
  /**
   * Null for a fresh task. A record changes the scope, the first notice, the worktree to begin
   * with and whether suggested words are placed.
   */
  recovering: CreationRecord | null
  /** The text could not leave, and is kept: go on from there. */
  onKept: (record: CreationRecord) => void
  /** A text that waits for another try, if there is one. */
  findWaiting: () => CreationRecord | null
}

export function NewSessionForm({ params, recovering, onKept, findWaiting }: FormProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const insets = useSafeAreaInsets()
  const window = useWindowDimensions()
  const { width } = usePaneViewport()
  // The width is that of the pane and not of the window, so the column still fits when the screen
  // shares the window with another pane.
  const { contentWidth } = buildMobileReadableViewportLayout({ screenWidth: width, screenHeight: window.height })
  const { composerPaddingHorizontal: paddingHorizontal } = buildComposerTouchLayout({ screenWidth: width })
  const { composerMaxHeight, paletteMaxHeight } = useSessionShellLayout()

  // A text that comes back is kept under its own session id, apart from what is being written
  // under `new-session`. Draft, attachments, dictation and sending must all get this same scope.
  const scope = recovering?.item.sessionId ?? SCOPE
  // Runs on the first render only, so a later change of `recovering` alone would not bring its
  // error up. The screen gives each record its own key, which mounts the form anew.
  const [notice, setNotice] = useState(() =>
    recovering?.error ? t('session.screen.createFailedNotice', { message: recovering.error }) : null,
  )
  const choices = useNewSessionChoices(params, recovering)
  const { device, draft: settings, transport, settleComputer } = choices
  const deviceId = device?.deviceId ?? ''
  // Only a project has a folder to branch from; for other workspace kinds the empty string goes
  // in. `initial` is undefined for a fresh task, but may be null for a recovered one that had no
  // worktree.
  const worktree = useWorktreeChoice({
    ...{ deviceId, transport, onError: setNotice },
    workingDir: settings.workspaceKind === 'project' ? settings.workingDir : '',
    initial: recovering ? worktreeBefore(recovering) : undefined,
  })
  const draft = useComposerDraft(scope, setNotice)
  const attachments = useComposerAttachments({ scope, deviceId })
  useIncomingShareComposer({
    ...{ destinations: [NEW_TASK_DESTINATION], ready: deviceId !== '', draft, attachments, onError: setNotice },
  })
  // Taken out of the object so that the effect depends on the number alone.
  const { count } = attachments
  useEffect(() => {
    // Attachments are made for one `deviceId`, so from the first of them on the computer must not
    // change by itself. Going from 0 to 1 settles it; going back to 0 does not undo that.
    if (count > 0) settleComputer()
  }, [count, settleComputer])
  // Takes the text, the attachments and the present choices together, so that a recovered task is
  // kept with the settings now on screen. Until a computer is known its device is undefined.
  useRecoveredDraft({
    ...{ recovering, draft, attachments },
    choices: {
      device: device ? { deviceId, name: device.name } : undefined,
      draft: settings,
      worktree: worktree.planToKeep,
    },
  })
  useFirstWords(params, recovering, draft)
  // Held here and not in the tools, because a failed start has to open the model sheet as well.
  const [toolSheet, setToolSheet] = useState<ToolSheet | null>(null)
  const { send, beginEmpty, startedAt, phase } = useBeginTask({
    ...{ scope, draft, attachments, choices, worktree, recovering, setNotice, onKept },
    onModelGone: () => setToolSheet('model'),
  })
  // Once sending has begun there is no question on leaving, even if uploads are still running.
  useConfirmLeaveWhileUploading(attachments.isUploading && startedAt === null)

  const hasText = useStore({ get: draft.source.getSnapshot, subscribe: draft.source.subscribe }, ({ document }) =>
    composerDocumentHasContent(document),
  )
  // Text, an attachment, a recovered record or a running start each make this false. Only an
  // untouched form may be given over to a waiting text, or the user's own work would be replaced.
  const isUntouched = !recovering && !hasText && count === 0 && startedAt === null
  useInterruptedText(isUntouched, findWaiting, onKept)
  const dictation = useComposerDictation({ scope, deviceId, draft })
  /** Whoever sends while speaking means all that was said. */
  const sendAfterSpeech = async () => {
    // The order matters: `send` reads the document, so the spoken words must be in it by then. If
    // `finish` gives false, nothing is sent.
    if (await dictation.finish()) await send()
  }
  // Shared by the palette, the card and the additions, so that they agree on whether the plus menu
  // is open.
  const [isAdding, setAdding] = useState(false)
  const [isTeamOpen, setTeamOpen] = useState(false)
  const openTeam = () => setTeamOpen(true)
  const isSending = startedAt !== null
  const isFocused = useIsFocused()
  const isWithinReach = useIsDeviceWithinReach(deviceId)
  // Undefined without a computer. The session id is empty because the task has no session before
  // it is sent.
  const place = device && {
    ...{ deviceId, sessionId: '', agentKind: settings.agentKind },
    workingDir: settings.workingDir,
  }
  // `useGuardedBack` is a hook called within this markup, so an early return must not be put above
  // it: the order of hooks would change between renders.
  return (
    <ComposerKeyboardAvoidingView style={[styles.screen, { paddingTop: insets.top }]} testID="newSession.screen">
      <ScreenHeader title={t('session.new.title')} onBack={useGuardedBack()} backTestID="newSession.back" />
      <View style={[readableColumn(contentWidth), styles.column, { paddingHorizontal }]}>
        <WorkplaceRows choices={choices} worktree={worktree} disabled={isSending} onNotice={setNotice} />
        {notice ? (
          <Text accessibilityLiveRegion="polite" style={styles.notice} testID="newSession.notice">
            {notice}
          </Text>
        ) : null}
        <PluginUiEnablePrompt
          deviceId={deviceId}
          deviceName={device?.name ?? ''}
          online={isWithinReach}
          active={isFocused && !isSending}
        />
        <SlowSendNotice startedAt={startedAt} phase={phase} />
        <ComposerPalette place={place} {...{ transport, draft, isAdding }} maxHeight={paletteMaxHeight} />
        <View style={{ paddingBottom: insets.bottom + spacing.sm }}>
          <ComposerCard
            {...{ scope, draft, attachments, isAdding }}
            placeholder={t('session.new.placeholder')}
            canSend={(hasText || count > 0 || dictation.state === 'listening') && !isSending}
            disabled={isSending}
            isSending={isSending}
            maxHeight={composerMaxHeight}
            onSend={() => void sendAfterSpeech()}
            dictation={dictation}
            // What the task begins with stays in sight.
            isEditing
            onAddingChange={setAdding}
            tools={
              <NewSessionTools
                {...{ choices, onOpenTeam: openTeam }}
                disabled={isSending}
                sheet={toolSheet}
                onSheet={setToolSheet}
              />
            }
            additions={
              <NewSessionAdditions {...{ choices, draft, beginEmpty }} isOpen={isAdding} onOpenTeam={openTeam} />
            }
          />
        </View>
      </View>
      <MountOnFirstOpen open={isTeamOpen}>
        {() => <NewTeamSheet visible={isTeamOpen} choices={choices} onClose={() => setTeamOpen(false)} />}
      </MountOnFirstOpen>
    </ComposerKeyboardAvoidingView>
  )
}

/**
 * An edited creation decides alone, even if it has no worktree. With `edited` present but its
 * worktree undefined the result is null, not the worktree of the first attempt.
 */
const worktreeBefore = ({ creation }: CreationRecord) =>
  (creation.edited ? creation.edited.worktree : creation.worktree) ?? null

/** Puts a suggested task into the field, before what stands there already, and leads the user there. */
function useFirstWords(
  { suggestion, draft: text }: NewSessionParams,
  recovering: CreationRecord | null,
  draft: ReturnType<typeof useComposerDraft>,
): void {
  const { t } = useTranslation()
  // `place` is made anew when the draft or the translation changes, and the effect then runs
  // again. This ref lets only the first run through, so the words are not put in twice.
  const isPlaced = useRef(false)
  const place = useCallback(async () => {
    if (isPlaced.current) return
    // Set before the wait below; a second run during `hydrate` would otherwise pass the check too.
    isPlaced.current = true
    // A given text wins over a suggestion. With neither, or with a recovered record, the field is
    // merely focused.
    const words = text || (suggestion ? t(`devices.list.taskSuggestions.items.${suggestion}.prompt`) : '')
    if (words && !recovering) {
      // What the disk holds comes first: it must not come behind these words a moment later.
      await draft.hydrate()
      draft.putBack(textComposerDocument(words), { focus: true })
    } else draft.field.current?.focus()
  }, [suggestion, text, recovering, draft, t])
  useEffect(() => void place(), [place])
}

/**
 * The column is pushed to the lower edge, which keeps the composer at the bottom when there is
 * little above it.
 */
const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    column: { flex: 1, justifyContent: 'flex-end', gap: spacing.sm },
    notice: { ...textStyles.footnote, color: colors.errorText, paddingHorizontal: spacing.sm },
  }) as const
