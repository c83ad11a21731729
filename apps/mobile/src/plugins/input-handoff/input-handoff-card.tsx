/*
 * Shows what the agent is waiting for and opens a sheet in which the user answers. Typed values
 * gather in `draft` here and go to the computer through `send`, while cancel, done and picture are
 * decisions handed to the parent. Both carry the revision of the snapshot on screen, so an answer
 * is tied to the step the user saw. The QR view and its actions are prepared here too and passed
 * into the sheet, which shares one error line with them.
 */
import { useState } from 'react'
import { View } from 'react-native'
import {
  type InputHandoffAction,
  type InputHandoffDecision,
  inputHandoffStepKey,
} from 'tamber-shared/plugin-channel/input-handoff'
import { useTranslation } from '@/i18n/use-translation'
import { errorMessage } from '@/lib/coded-error'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { Text } from '@/ui/text/text'
import { usePluginFormStyles } from '../plugin-form-styles'
import { InputHandoffDeviceCode } from './device-code'
import { FinishingText } from './finishing-text'
import { InputHandoffSheet } from './input-handoff-sheet'
import { copyInputHandoffQr, openInputHandoffQrLink, shareInputHandoffQr } from './qr-actions'
import { InputHandoffQrCode } from './qr-code'
import {
  changedInputHandoffValues,
  type InputHandoffSnapshot,
  inputHandoffPlace,
  inputHandoffSheetHasContent,
  inputHandoffSheetMode,
} from './snapshot'
import { useInputHandoffQr } from './use-input-handoff-qr'
import { INPUT_HANDOFF_STALE, useInputHandoffSubmit } from './use-input-handoff-submit'

interface InputHandoffCardProps {
  deviceId: string
  snapshot: InputHandoffSnapshot
  decisionBusy: boolean
  onDecision: (decision: InputHandoffDecision) => void
  /**
   * Takes the request for a picture; cancel and done go to `onDecision`.
   */
  onQuietDecision: (decision: InputHandoffDecision) => void
}
const PICTURE_SIDE = 280

/** The agent waits for something that only the user can type, scan or confirm. What is typed is kept nowhere but here. */
export function InputHandoffCard(props: InputHandoffCardProps) {
  const { deviceId, snapshot, decisionBusy, onDecision, onQuietDecision } = props
  const { t } = useTranslation()
  const styles = usePluginFormStyles()
  const { submit, openPicture } = useInputHandoffSubmit(deviceId, snapshot)
  const push = useGuardedPush()
  // What was typed, by field id. It outlives closing the sheet, because the state belongs to the
  // card, and is emptied once a submit has been accepted.
  const [draft, setDraft] = useState<Record<string, string>>({})
  const [busy, setBusy] = useState(false)
  // The wish to have the sheet open. It shows only while there is content as well, so it hides
  // when a step leaves nothing to enter and returns with the next content unless it was closed.
  const [isOpen, setOpen] = useState(false)
  const [error, setError] = useState<string | null>(null)
  // Part of the sheet's `stepKey`, so the key changes with each accepted submit even if the step
  // stays the same: one ending in `:0` then ends in `:1`.
  const [accepted, countAccepted] = useState(0)
  const [notice, setNotice] = useState<string | null>(null)
  const text = (name: string, values?: object) => t(`interaction.inputHandoff.${name}`, { ...values })
  // Null clears the line. The QR view reports here too, so it can replace or clear an error left
  // by a submit.
  const showError = (reason: 'submit' | 'stale' | null) => setError(reason && text(`error.${reason}`))
  const hasContent = inputHandoffSheetHasContent(snapshot, false)
  const isWaiting = busy || decisionBusy
  // Active only while the sheet is open.
  const view = useInputHandoffQr({ snapshot, active: isOpen, openPicture, onError: showError })

  const decide = (action: InputHandoffDecision['action'], isQuiet = false) => {
    const decision = { kind: 'input_handoff', action, expectedRevision: snapshot.revision } as const
    if (isQuiet) onQuietDecision(decision)
    else onDecision(decision)
  }
  const send = async (action: InputHandoffAction) => {
    // Nothing is sent while a submit or a decision is under way, or when the snapshot takes no
    // remote input.
    if (isWaiting || !snapshot.remoteInput) return
    setBusy(true)
    setError(null)
    try {
      // Picks what to send by comparing the draft with the snapshot; both must belong to the same
      // step.
      const values = changedInputHandoffValues(snapshot, draft)
      await submit(snapshot, { expectedRevision: snapshot.revision, values, action })
      // Reached only when the submit succeeded. After a failure the draft stays, so the user can
      // try again without typing it anew.
      setDraft({})
      countAccepted((count) => count + 1)
    } catch (failure) {
      // A step that has moved on gets its own message; every other failure reads as a failed
      // submit.
      showError(errorMessage(failure) === INPUT_HANDOFF_STALE ? 'stale' : 'submit')
    } finally {
      // Runs after success and failure alike; otherwise a failed submit would leave the card's
      // buttons locked.
      setBusy(false)
    }
  }
  // The three QR actions resolve to whether they worked: true shows the text for that action,
  // false the common `qr.actionFailed`.
  const note = (isDone: boolean, name: string) => setNotice(text(isDone ? `qr.${name}` : 'qr.actionFailed'))
  const { picture } = view
  const qr = {
    ...{ view, notice },
    onOpen: () => void openInputHandoffQrLink(picture?.qr).then((isDone) => note(isDone, 'opened')),
    // Sharing needs the picture itself and copying needs its decoded `qr`; without them a press
    // does nothing.
    onShare: () => picture && void shareInputHandoffQr(picture).then((isDone) => note(isDone, 'shared')),
    onCopy: () => picture?.qr && void copyInputHandoffQr(picture.qr).then((isDone) => note(isDone, 'copied')),
  }
  return (
    <View style={{ gap: spacing.sm }} testID="interaction.inputHandoff.card">
      <Text style={styles.title}>{snapshot.purpose}</Text>
      <Text style={styles.hint}>{inputHandoffPlace(snapshot.source).label}</Text>
      {snapshot.phase === 'finishing' ? (
        <FinishingText style={styles.hint} until={snapshot.until} />
      ) : hasContent ? null : (
        <Text style={styles.hint}>{text('working')}</Text>
      )}
      <View style={styles.actions}>
        {snapshot.terminal ? null : (
          <MainWindowActionButton
            grow
            action={{
              ...{ label: text('action.cancel'), disabled: isWaiting, onPress: () => decide('cancel') },
              testID: 'interaction.inputHandoff.cancel',
            }}
          />
        )}
        {hasContent ? (
          <MainWindowActionButton
            grow
            action={{
              ...{
                label: text('action.answer'),
                tone: 'primary',
                disabled: decisionBusy,
                // Disabled only by `decisionBusy`, so the sheet can be opened again while a submit
                // is still running.
                onPress: () => setOpen(true),
              },
              testID: 'interaction.inputHandoff.answer',
            }}
          />
        ) : null}
      </View>
      <InputHandoffSheet
        busy={isWaiting}
        draft={draft}
        embedded={
          inputHandoffSheetMode(snapshot) === 'qr' ? (
            <InputHandoffQrCode side={PICTURE_SIDE} view={view} />
          ) : (
            <InputHandoffDeviceCode snapshot={snapshot} />
          )
        }
        error={error}
        onChange={(id, value) => setDraft((typed) => ({ ...typed, [id]: value }))}
        onClose={() => setOpen(false)}
        onDone={() => decide('done')}
        onLiveView={() => {
          // The sheet is closed before moving to the desktop page, so it isn't still open on
          // return.
          setOpen(false)
          push({ pathname: '/devices/desktop/[deviceId]', params: { deviceId } })
        }}
        onPicture={() => decide('picture', true)}
        onSubmit={() => void send({ kind: 'submit' })}
        qr={qr}
        snapshot={snapshot}
        stepKey={`${inputHandoffStepKey(snapshot)}:${accepted}`}
        visible={isOpen && hasContent}
      />
    </View>
  )
}
