/*
 * Draws the sheet for one step of a hand-off and passes each choice on to a callback; it holds no
 * state of its own. The mode worked out from the snapshot picks the layout: a code or fields step
 * gets the footer with Close and a primary button, a qr step gets its own column of buttons, and a
 * picture step gets neither and relies on what comes in through `embedded`. The header above and
 * the row of pills below depend on the snapshot alone or on optional callbacks, not on the mode.
 * Typed text stays with the caller: it comes in as `draft` and goes out through `onChange`.
 */
import { AppWindow, Globe, Lock, QrCode, SquareTerminal } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing } from '@/theme/tokens'
import { type MainWindowAction, MainWindowActionButton } from '@/ui/buttons/action-button'
import { ActionPill } from '@/ui/buttons/choice-buttons'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { Text } from '@/ui/text/text'
import { usePluginFormStyles } from '../plugin-form-styles'
import {
  type InputHandoffSnapshot,
  inputHandoffPlace,
  inputHandoffPlaceKind,
  inputHandoffSheetMode,
  inputHandoffWarnings,
} from './snapshot'
import { InputHandoffStepFields } from './step-fields'
import type { InputHandoffQrView } from './use-input-handoff-qr'

export interface InputHandoffSheetProps {
  visible: boolean
  snapshot: InputHandoffSnapshot
  /**
   * While true, the primary button, the fields, the QR actions and the picture pill are disabled;
   * Close, copying and the live view stay usable.
   */
  busy: boolean
  /**
   * Shown as an alert below the fields; null or an empty string shows nothing.
   */
  error: string | null
  /** What the step shows besides its fields. */
  embedded: ReactNode
  /** Another key: other fields. */
  stepKey: string
  /**
   * Typed text by control id. It lives outside the sheet, so the remount that a new `stepKey`
   * causes doesn't by itself lose it.
   */
  draft: Readonly<Record<string, string>>
  onChange: (id: string, text: string) => void
  /**
   * Runs from the primary button in fields mode and from the return key of the last field.
   */
  onSubmit: () => void
  /**
   * Ends a step for which nothing is typed here: the primary button in code mode, and the Done
   * button in qr mode when `agentPicture` is set.
   */
  onDone: () => void
  onPicture: () => void
  onClose: () => void
  /** Leads to the screen on which this is asked. */
  onLiveView?: () => void
  /**
   * Needed for qr mode: without it that mode draws no action buttons, and the copy pill stays
   * away.
   */
  qr?: { view: InputHandoffQrView; onOpen: () => void; onShare: () => void; onCopy: () => void; notice: string | null }
}

/**
 * The keys have to match what inputHandoffPlaceKind returns, since its result is the index.
 */
const PLACE_ICONS = { terminal: SquareTerminal, web: Globe, app: AppWindow }

/** One step of what the computer needs typed, with where it goes. */
export function InputHandoffSheet(props: InputHandoffSheetProps) {
  const { visible, snapshot, busy, error, embedded, onClose } = props
  const { t } = useTranslation()
  const styles = usePluginFormStyles()
  const mode = inputHandoffSheetMode(snapshot)
  const isCode = mode === 'code'
  // The qr mode brings its own Close button, so a footer there would show a second one.
  const hasButtons = isCode || mode === 'fields'
  const text = (name: string) => t(`interaction.inputHandoff.${name}`)
  // In code mode nothing is sent from the phone, so the button waits for `busy` alone. In fields
  // mode it also needs `remoteInput`: a step without it can be read, but neither typed into nor
  // sent.
  const primary: MainWindowAction = {
    ...{ label: text(isCode ? 'action.done' : 'action.continue'), tone: 'primary', busy },
    ...{ disabled: busy || (!isCode && !snapshot.remoteInput), onPress: isCode ? props.onDone : props.onSubmit },
    testID: 'interaction.inputHandoff.continue',
  }
  return (
    <CompanionSheet
      visible={visible}
      title={snapshot.purpose}
      onClose={onClose}
      testID="interaction.inputHandoff.sheet"
      footer={
        hasButtons ? (
          <View style={[styles.actions, { padding: spacing.lg }]}>
            <MainWindowActionButton grow action={{ label: text('action.close'), onPress: onClose }} />
            <MainWindowActionButton grow action={primary} />
          </View>
        ) : undefined
      }
    >
      <View style={{ gap: spacing.lg, padding: spacing.lg }}>
        <InputHandoffSheetHeader snapshot={snapshot} />
        {embedded}
        {mode === 'fields' ? (
          <InputHandoffStepFields
            key={props.stepKey}
            disabled={busy || !snapshot.remoteInput}
            draft={props.draft}
            onChange={props.onChange}
            onSubmit={props.onSubmit}
            snapshot={snapshot}
          />
        ) : null}
        {error ? (
          <Text accessibilityRole="alert" style={styles.error} testID="interaction.inputHandoff.error">
            {error}
          </Text>
        ) : null}
        {mode === 'qr' ? <InputHandoffQrActions {...props} /> : null}
        {hasButtons ? <Text style={styles.hint}>{text('sheetNote')}</Text> : null}
        <InputHandoffQuietLinks {...props} />
      </View>
    </CompanionSheet>
  )
}

/**
 * Says where the input goes before anything is typed: place, note, command, then the warnings in
 * the order in which inputHandoffWarnings returns them.
 */
function InputHandoffSheetHeader({ snapshot }: { snapshot: InputHandoffSnapshot }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = usePluginFormStyles()
  const place = inputHandoffPlace(snapshot.source)
  // A code to scan wins over the kind of place: a web step shows the globe, the same step with
  // `qr` set to 'scan' shows the QR icon.
  const Icon = snapshot.qr === 'scan' ? QrCode : PLACE_ICONS[inputHandoffPlaceKind(snapshot)]
  const icon = { color: colors.textSecondary, size: iconSize.md, strokeWidth: iconStroke.regular }
  return (
    <View style={{ gap: spacing.xs }}>
      <View style={{ flexDirection: 'row', alignItems: 'center', gap: spacing.sm }}>
        <Icon {...icon} />
        {place.secure ? <Lock {...icon} /> : null}
        <Text numberOfLines={1} style={[styles.text, { flexShrink: 1 }]}>
          {place.label}
        </Text>
      </View>
      {snapshot.note ? (
        <Text style={styles.hint}>{t('interaction.inputHandoff.agentNote', { note: snapshot.note })}</Text>
      ) : null}
      {snapshot.command ? <Text style={styles.mono}>{snapshot.command}</Text> : null}
      {inputHandoffWarnings(snapshot, t).map((warning) => (
        <Text key={warning} style={styles.warning}>
          {warning}
        </Text>
      ))}
    </View>
  )
}

/**
 * The buttons under a code. With a link, opening it is the primary action and sharing steps back
 * to secondary; without one, sharing is primary. Done appears only with `agentPicture`, where the
 * hint is left out and a tap on the picture isn't sent.
 */
function InputHandoffQrActions({ snapshot, busy, qr, onDone, onClose }: InputHandoffSheetProps) {
  const { t } = useTranslation()
  const styles = usePluginFormStyles()
  if (!qr) return null
  const { link, state } = qr.view
  const text = (name: string, values?: object) => t(`interaction.inputHandoff.${name}`, { ...values })
  // Opening and sharing both need the picture, so they wait until it is shown. Done and Close
  // don't look at this state and work while it loads or after it failed.
  const disabled = busy || state !== 'shown'
  const id = 'interaction.inputHandoff.qr'
  const share = { label: text('qr.share'), disabled, onPress: qr.onShare, testID: `${id}.share` }
  return (
    <View style={{ gap: spacing.sm }}>
      {snapshot.agentPicture ? null : <Text style={styles.hint}>{text(link ? 'qr.hintLink' : 'qr.hint')}</Text>}
      {link ? (
        <MainWindowActionButton
          action={{
            ...{ label: text(link.web ? 'qr.open' : 'qr.openApp', { site: link.site }), tone: 'primary', disabled },
            ...{ onPress: qr.onOpen, testID: `${id}.open` },
          }}
        />
      ) : null}
      <MainWindowActionButton action={{ ...share, tone: link ? 'secondary' : 'primary' }} />
      {qr.notice ? <Text style={styles.hint}>{qr.notice}</Text> : null}
      {snapshot.agentPicture ? (
        <MainWindowActionButton
          action={{ label: text('action.done'), disabled: busy, onPress: onDone, testID: `${id}.done` }}
        />
      ) : null}
      <MainWindowActionButton action={{ label: text('action.close'), onPress: onClose }} />
    </View>
  )
}

/**
 * Side ways out of a step, kept smaller than the main buttons. Each pill has its own condition,
 * and several can show together.
 */
function InputHandoffQuietLinks({ snapshot, busy, qr, onPicture, onLiveView }: InputHandoffSheetProps) {
  const { t } = useTranslation()
  const isScan = snapshot.qr === 'scan'
  const canCopy = isScan && Boolean(qr?.view.text)
  // Offers a picture of the place unless one is on view already. A web step without a picture gets
  // the pill, a plain picture step doesn't, and a step with a code to scan gets it again, because
  // what is shown there is the code. A command or `agentPicture` rules it out.
  const canShowPicture = !snapshot.command && !snapshot.agentPicture && (!snapshot.picture || isScan)
  // Without this an empty row would still take up the parent's gap.
  if (!canCopy && !canShowPicture && !onLiveView) return null
  return (
    <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm }}>
      {canCopy ? (
        <ActionPill
          label={t(`interaction.inputHandoff.qr.${qr?.view.link ? 'copyLink' : 'copyText'}`)}
          onPress={qr?.onCopy}
          testID="interaction.inputHandoff.qr.copy"
        />
      ) : null}
      {canShowPicture ? (
        <ActionPill disabled={busy} label={t('interaction.inputHandoff.action.picture')} onPress={onPicture} />
      ) : null}
      {onLiveView ? (
        <ActionPill
          label={t('interaction.inputHandoff.action.liveView')}
          onPress={onLiveView}
          testID="interaction.inputHandoff.liveView"
        />
      ) : null}
    </View>
  )
}
