/*
 * Joins the composer's state with that of the session and lays out the palette, the card, the
 * rewind sheet and the strip above the text. Whether the user may write and whether they may send
 * are decided apart: a revoked computer or an earlier conversation disables the field, while a
 * send under way or a held session only blocks sending. Sending passes through dictation first, so
 * that spoken words are in the draft before it leaves. The state itself lives in the composer that
 * is passed in.
 */
import { useEffect, useState } from 'react'
import { agentKindForSession } from 'tamber-shared/agent-kind'
import { useRevokedDevices } from '@/device-link/provider/device-status-hooks'
import { useTranslation } from '@/i18n/use-translation'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { readText } from '@/lib/read-record'
import { useStore } from '@/lib/use-store'
import { useDrawerPull } from '@/ui/panes/drawer/drawer-pull'
import { ComposerCard } from '../../composer/composer-card'
import { buildSessionOperationLayout } from '../../composer/composer-layout'
import { ComposerPalette } from '../../composer/palettes/composer-palette'
import { appendComposerPluginTrigger } from '../../composer/palettes/composer-plugins'
import { ContextSheetPlugins } from '../../composer/palettes/context-sheet-plugins'
import { findLastAssistantMessageText } from '../../composer/voice/last-answer'
import { useComposerDictation } from '../../composer/voice/use-composer-dictation'
import { useSessionPendingInteractions, useSessionRunning } from '../../store/use-session-store'
import { useLinkedMessage } from '../links/use-linked-message'
import { useSessionScreen } from '../session-screen-context'
import { ComposerRuntimePills } from '../settings/composer-runtime-pills'
import { useSessionShellLayout } from '../use-shell-layout'
import { ComposerEditStrip } from './composer-edit-strip'
import { RewindSheet } from './rewind-sheet'
import { type SessionComposerState, useHasDraft } from './use-session-composer'

interface SessionComposerProps {
  composer: SessionComposerState
  onStop: () => Promise<unknown>
}

/** Where the user writes to the agent of this task. */
export function SessionComposer({ composer, onStop }: SessionComposerProps) {
  const { draft, attachments, queueEdit, messageEdit, rewind, send, isSending, isEditing } = composer
  const { place, session, transport, backing, dress, conversation, isHeld } = useSessionScreen()
  const mayNotSend = useStore(isHeld)
  const loadReference = useLinkedMessage({ place })
  const dictation = useComposerDictation({
    ...{ scope: place.sessionId, deviceId: place.deviceId, draft },
    // Read at the moment it is needed, not subscribed to, so new messages do not redraw the
    // composer on this account.
    replyToMessage: () => findLastAssistantMessageText(conversation.get()?.items ?? []),
  })
  /** Whoever sends while speaking means all that was said. */
  const sendAfterSpeech = async () => {
    // Dictation has to finish before the send, which takes what is in the draft. If finish reports
    // false, nothing is sent.
    if (await dictation.finish()) await send()
  }
  const { t } = useTranslation()
  const isRunning = useSessionRunning(place.sessionId)
  // Only the first waiting interaction counts here; it changes the placeholder but, by the flag
  // below, does not block the composer.
  const [interaction] = useSessionPendingInteractions(place.sessionId)
  // What is being said counts before the first word is written.
  const canSend = useHasDraft(composer) || dictation.state === 'listening'
  const isRevoked = useRevokedDevices().has(place.deviceId)
  const isEarlier = backing?.isHistory === true
  const { canUseComposer, composerDisabledReason } = buildSessionOperationLayout({
    hasCurrentSession: session !== null,
    remoteUnavailableReason: isRevoked ? t('deviceLink.remoteError.accessRevoked') : null,
    hasActivePendingInteraction: interaction !== undefined,
    pendingInteractionBlocksComposer: false,
    readOnlyReason: isEarlier ? t('session.presentation.composer.operation.earlierConversation') : null,
  })
  const { deviceId, sessionId } = place
  // A guest gets neither the runtime pills nor the plugins further down, but can still write.
  const isGuest = isSharedTaskPeer(deviceId)
  // Null until there is a session; a missing working directory becomes an empty text.
  const palettePlace = session && {
    ...{ deviceId, sessionId, agentKind: agentKindForSession(session.agentKind) },
    workingDir: readText(session.workingDir) ?? '',
  }
  // Held here because the card changes it and the palette needs it too.
  const [isAdding, setAdding] = useState(false)
  const [isStopping, setStopping] = useState(false)
  // The flag spans the whole of onStop, so the card shows the stopping until that has resolved.
  const stop = async () => {
    setStopping(true)
    await onStop()
    setStopping(false)
  }
  const { composerMaxHeight, paletteMaxHeight } = useSessionShellLayout()
  return (
    <>
      {canUseComposer ? (
        <ComposerPalette place={palettePlace} {...{ transport, draft, isAdding }} maxHeight={paletteMaxHeight} />
      ) : null}
      <ComposerCard
        scope={place.sessionId}
        draft={draft}
        attachments={attachments}
        loadReference={loadReference}
        placeholder={
          composerDisabledReason ?? t(`composer.placeholder.${interaction ? 'instead' : dress ? 'talk' : 'add'}`)
        }
        canSend={canSend && canUseComposer && !isSending && !mayNotSend}
        // What is typed into a message while it is being saved would be lost.
        disabled={isRevoked || isEarlier || (isEditing && isSending)}
        maxHeight={composerMaxHeight}
        onSend={() => void sendAfterSpeech()}
        dictation={dictation}
        onStop={isRunning ? () => void stop() : undefined}
        isStopping={isStopping}
        strip={
          <>
            <EditStrip {...{ queueEdit, messageEdit, isSending }} />
            {dress && !isEditing ? <dress.ComposerStrip /> : null}
          </>
        }
        isEditing={isEditing}
        isAdding={isAdding}
        onAddingChange={setAdding}
        // With what the agent works is its owner's business.
        tools={isGuest ? null : <ComposerRuntimePills />}
        additions={
          isGuest ? null : (
            <ContextSheetPlugins
              onOpen={() => draft.edit(appendComposerPluginTrigger(draft.current()))}
              testID="session.plugins"
            />
          )
        }
      />
      <RewindSheet rewind={rewind} />
      <RestUnderTaskList field={draft.field} />
    </>
  )
}

/** The keyboard would cover half of the list. Apart, so that nothing else is drawn again for it. */
function RestUnderTaskList({ field }: Pick<SessionComposerState['draft'], 'field'>): null {
  // Without a drawer around it the hook may give nothing, and the comparison then yields false.
  const isCovered = useDrawerPull()?.covered === true
  useEffect(() => {
    // Runs when the covering begins. Uncovering does not bring the focus back, so the keyboard
    // stays down until the user taps the field.
    if (isCovered) field.current?.blur()
  }, [isCovered, field])
  return null
}

type EditStripProps = Pick<SessionComposerState, 'queueEdit' | 'messageEdit' | 'isSending'>

/**
 * Names the edit that is open and offers the way out of it. The strip is disabled during a send,
 * so that an edit is not called off from here halfway.
 */
function EditStrip({ queueEdit, messageEdit, isSending }: EditStripProps) {
  const { t } = useTranslation()
  // Cancelling here is finish, which ends the edit without saving; text that was changed is kept
  // behind the draft.
  if (queueEdit.edit)
    return <ComposerEditStrip label={t('composer.edit.queue')} disabled={isSending} onCancel={queueEdit.finish} />
  if (!messageEdit.edit) return null
  const { rollback } = messageEdit.edit
  // Stopping the agent comes before any word about the rollback. After that, a rollback of kind
  // "files" with count 3 names the 3 files; anything else, including a rollback that is still null
  // because the computer has not answered, gets the text about the conversation.
  const hint = messageEdit.isStopping
    ? t('composer.edit.stopping')
    : rollback?.kind === 'files'
      ? t('composer.edit.rollbackFiles', { count: rollback.count })
      : t('composer.edit.rollbackConversation')
  return (
    <ComposerEditStrip
      label={t('composer.edit.message')}
      hint={hint}
      disabled={isSending}
      onCancel={messageEdit.cancel}
    />
  )
}
