/*
 * Draws the interactive part of a plugin's card and joins two hooks: one holds the form values and
 * the state of presses, the other asks for questions and intents that follow a press. Typing in
 * either form goes through `changeField`, and the card's items go through `submit`. A press
 * reports its page to the questions hook, which then polls on that page. A mail card gets the
 * lazily loaded mail form, other cards the plain one. Trouble from both hooks ends in a single
 * notice at the bottom.
 */
import { type ComponentType, Suspense, useEffect, useRef, useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { useMessageHistoryActive } from '@/ui/panes/recent-message-histories'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import type { MailEditorHandle } from '../mail/mail-editor'
import type { MailFormProps } from '../mail/mail-form'
import type { FetchMailPicture } from '../mail/use-mail-pictures'
import { usePluginFormStyles } from '../plugin-form-styles'
import type { PluginCardData, PrStatusSlot } from './card-data'
import { cardIntentView } from './card-intents'
import { CardItems } from './card-items'
import { LiveStatus } from './live-status'
import { MailStatus } from './mail-status'
import { type AttachedFile, mayPress, useCardControls } from './use-card-controls'
import { usePageQuestions } from './use-page-questions'

/** Lets the user choose a file and brings it to where the computer can fetch it; `deliver` says whether it was taken. */
export type PickCardFile = (deliver: (file: AttachedFile) => Promise<boolean>) => Promise<void>

export interface PluginCardActionsProps {
  card: PluginCardData
  deviceId: string
  sessionId: string
  callId: string
  /**
   * Called after a form was sent, after a press or change that failed, and every five seconds
   * while a failed press is unresolved and the computer is within reach. The new `card` it leads
   * to is what clears `busy` and `failed`.
   */
  reread: () => void
  onOpenSessionLink?: (url: string) => void
  fetchPicture?: FetchMailPicture
  /**
   * Reaches the mail form only while the card takes files and neither `disabled` nor `isLocked`
   * holds; otherwise the form gets undefined.
   */
  pickFile?: PickCardFile
  /** Draws how a pull request stands. */
  PrStatus?: ComponentType<{ slot: PrStatusSlot }>
  onCaret?: MailFormProps['onCaret']
}

/** What a plugin lets the user do in the conversation: buttons, links, switches, a form or a mail. */
export function PluginCardActions(props: PluginCardActionsProps) {
  const { card, PrStatus } = props
  const { t } = useTranslation()
  const styles = usePluginFormStyles()
  // Filled by the mail form through its `editor` prop, so it stays null on a card without mail and
  // until that form has loaded.
  const editor = useRef<MailEditorHandle>(null)
  // Null until the form's module has arrived. Until then a mail card shows its status and items
  // but no fields, and it doesn't fall back to the plain form.
  const MailForm = useMailForm(card.mail !== null)
  // The last argument stops the polling while this message history isn't the active one.
  const questions = usePageQuestions(props.deviceId, card.pluginId, useMessageHistoryActive())
  // The spread hands over the card, its ids and `reread`. `onPage` must lead to
  // `questions.follow`, or nothing would be polled after a press and the plugin's questions would
  // stay unseen.
  const controls = useCardControls({
    ...props,
    onPage: questions.follow,
    // Awaited before a form is sent, so that the last keystrokes are part of it. Without an editor
    // there is nothing to wait for and the answer is true; false from `flush` calls the press off
    // and frees the card without an error.
    settleEdits: async () => (await editor.current?.flush()) ?? true,
  })
  const { busy, failed, wasRefused, tooLong, isWithinReach, values, changeField } = controls
  // Set anew by every answer: a lost one turns the notice on, the next one that arrives turns it
  // off.
  const [hasMissedAnswer, setMissedAnswer] = useState(false)
  // Locks the fields. Without a mail, or with one in state draft, error or unconfirmed, `mayPress`
  // agrees whatever the id is, so only `busy` counts. A mail being sent or already sent takes
  // nothing but its own few actions, and its fields close.
  const isLocked = busy || !mayPress(card, { id: '' })
  // Locks the buttons, and is stricter than `isLocked` about the connection: after a failed press
  // or out of reach nothing can be pressed, yet fields may still be typed in. A change that didn't
  // arrive is sent again when the computer is back.
  const disabled = busy || failed || !isWithinReach
  const { question, isAnswering, intent } = questions
  const Intent = cardIntentView()
  // A failed answer also takes the question off the screen, but its id isn't remembered as closed,
  // so a later poll can bring it back.
  const answer = async (confirmed: boolean) => setMissedAnswer(!(await questions.answer(confirmed)))
  const hasFailed = failed || wasRefused || hasMissedAnswer
  // One notice at a time, the most basic cause first: with the computer out of reach and a press
  // failed, the user reads `cardOffline`, and `cardActionFailed` shows once the computer is back
  // if the failure still stands.
  const notice = !isWithinReach ? 'cardOffline' : tooLong ? 'cardTooLong' : hasFailed ? 'cardActionFailed' : null
  return (
    <View style={{ gap: spacing.sm }} testID="plugins.card.actions">
      {card.live ? <LiveStatus label={card.live} /> : null}
      {card.mail && MailForm ? (
        <MailForm
          changeField={changeField}
          deliver={controls.deliver}
          disabled={isLocked}
          editor={editor}
          fetchPicture={props.fetchPicture}
          form={card.form ?? []}
          mail={card.mail}
          onCaret={props.onCaret}
          pickFile={card.takesFiles && !disabled && !isLocked ? props.pickFile : undefined}
          values={values}
        />
      ) : null}
      {card.mail ? null : <PlainForm card={card} disabled={isLocked} onChange={changeField} values={values} />}
      {card.mail ? <MailStatus mail={card.mail} /> : null}
      {PrStatus ? card.prStatus.map((slot) => <PrStatus key={slot.key} slot={slot} />) : null}
      <CardItems
        busy={busy}
        card={card}
        disabled={disabled}
        onOpenSessionLink={props.onOpenSessionLink}
        submit={controls.submit}
      />
      {question ? (
        <View accessibilityRole="alert" style={styles.question} testID="plugins.card.question">
          <Text style={styles.title}>{question.title}</Text>
          {question.body ? <Text style={styles.text}>{question.body}</Text> : null}
          <View style={styles.actions}>
            <MainWindowActionButton
              grow
              action={{
                ...{ label: question.cancelText || t('plugins.cancel'), disabled: isAnswering },
                // Cancelling is an answer too: the plugin is told false instead of the question
                // merely being hidden.
                onPress: () => void answer(false),
              }}
            />
            <MainWindowActionButton
              grow
              action={{
                ...{ label: question.confirmText || t('plugins.confirm'), busy: isAnswering },
                ...{ tone: question.danger ? 'danger-solid' : 'primary', onPress: () => void answer(true) },
              }}
            />
          </View>
        </View>
      ) : null}
      {intent && Intent ? (
        <Suspense fallback={null}>
          <Intent
            key={intent.id}
            intent={intent}
            deviceId={props.deviceId}
            onClose={questions.closeIntent}
            read={questions.readForIntent}
          />
        </Suspense>
      ) : null}
      {notice ? (
        <Text accessibilityRole="alert" style={styles.hint} testID="plugins.card.notice">
          {t(`plugins.${notice}`)}
        </Text>
      ) : null}
    </View>
  )
}

interface PlainFormProps {
  card: PluginCardData
  values: Readonly<Record<string, string>>
  disabled: boolean
  onChange: (name: string, text: string) => void
}

/**
 * The fields of a card without mail. It keeps no text of its own: each keystroke goes up through
 * `onChange` and comes back in `values`.
 */
function PlainForm({ card, values, disabled, onChange }: PlainFormProps) {
  const { colors } = useTheme()
  const styles = usePluginFormStyles()
  // Fields left out here are still part of `values` and are sent with the rest. A card without a
  // form gives undefined, which draws nothing.
  const fields = card.form?.filter(({ kind }) => kind !== 'hidden' && kind !== 'mail-attachments')
  return fields?.map(({ name, label, multiline }) => (
    <View key={name} style={{ gap: spacing.xs }}>
      <Text style={styles.hint}>{label}</Text>
      <TextInput
        accessibilityLabel={label}
        editable={!disabled}
        multiline={multiline}
        onChangeText={(text) => onChange(name, text)}
        placeholderTextColor={colors.textPlaceholder}
        style={styles.input}
        testID={`plugins.card.field.${name}`}
        value={values[name] ?? ''}
      />
    </View>
  ))
}

/** Reading a mail's source takes a parser, which comes with the first mail. */
function useMailForm(isWanted: boolean): ComponentType<MailFormProps> | null {
  const [Form, setForm] = useState<ComponentType<MailFormProps> | null>(null)
  useEffect(() => {
    // A form that has loaded stays in state when the mail goes away, so a later mail has it at
    // once.
    if (!isWanted) return
    // The component is wrapped in a function because React would take a bare one for a state
    // updater and call it. A load that fails is swallowed and leaves `Form` null.
    import('../mail/mail-form').then(
      (module) => setForm(() => module.default),
      () => undefined,
    )
  }, [isWanted])
  return Form
}
