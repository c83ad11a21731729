/*
 * Lists the switches and choices for working a computer, followed by those for sound and the
 * floating picture. Input mode, mouse buttons and sound are stored choices, read with `useStore`;
 * view-only and the display belong to the running session and are changed on the connection alone.
 * Rows that depend on a capability stay away until the capabilities are known.
 */
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { SettingsSwitchRow } from '@/ui/settings-rows/settings-rows'
import { audioChoice, inputModeChoice, mouseButtonsChoice } from '../preferences/stored-choices'
import { useDesktopSession } from '../session/session-context'
import type { InputMode } from '../viewer/viewer-messages'
import { Choice } from './choice'
import { FloatingPictureRow } from './floating-picture-row'

/** How the phone works the computer, and what of it is seen and heard. */
export function ControlSettings() {
  const { t } = useTranslation()
  const { connection, state, subject } = useDesktopSession()
  const { lease, viewOnly, capabilities, notice, floating } = state
  const mode = useStore(inputModeChoice)
  const hasButtons = useStore(mouseButtonsChoice)
  const hasSound = useStore(audioChoice)
  // A handoff offers no displays, so the picker below, which needs at least two, is not shown for
  // it.
  const displays = subject.handoff === undefined ? (capabilities?.displays ?? []) : []
  // A display without a name is numbered by its place, counted from 1: the second one gets the
  // translated word for display and "2".
  const nameOf = (id?: string) => {
    const at = displays.findIndex((display) => display.id === id)
    return displays[at]?.name ?? `${t('remoteDesktop.display')} ${at + 1}`
  }
  return (
    <>
      <SettingsGroup>
        {capabilities?.canControl ? (
          <SettingsSwitchRow
            label={t('remoteDesktop.viewOnly')}
            value={viewOnly}
            disabled={!lease}
            onValueChange={(isOn) => connection.setViewOnly(isOn)}
            switchTestID="remoteDesktop.viewOnlySwitch"
          />
        ) : null}
        <Choice<InputMode>
          label={t('remoteDesktop.inputMode')}
          value={mode}
          options={[
            { id: 'touch', label: t('remoteDesktop.touch') },
            { id: 'pointer', label: t('remoteDesktop.pointer') },
          ]}
          onChange={(chosen) => {
            // Two steps, as storing the choice and switching the open connection are separate. The
            // write is not waited for, so the connection hears of the new mode at once.
            void inputModeChoice.set(chosen)
            connection.setInputMode(chosen)
          }}
          testID="remoteDesktop.inputMode"
        />
        <SettingsSwitchRow
          label={t('remoteDesktop.mouseButtons')}
          value={hasButtons}
          onValueChange={(isOn) => void mouseButtonsChoice.set(isOn)}
          switchTestID="remoteDesktop.mouseButtonsSwitch"
        />
        {displays.length > 1 && lease ? (
          <Choice
            label={t('remoteDesktop.display')}
            value={lease.display.id}
            options={displays.map(({ id }) => ({ id, label: nameOf(id) }))}
            onChange={(id) => connection.switchDisplay(id)}
            testID="remoteDesktop.display"
          />
        ) : null}
      </SettingsGroup>
      <SettingsGroup
        footer={floating.ready ? t('remoteDesktop.pictureInPictureHint') : undefined}
        messages={[notice !== null && { text: t(`remoteDesktop.${notice}`), testID: 'remoteDesktop.notice' }]}
      >
        {capabilities?.systemAudio ? (
          <SettingsSwitchRow
            label={t('remoteDesktop.audio')}
            value={hasSound}
            onValueChange={(isOn) => {
              // `changeSound` is handed no value, so the choice is set before it is called.
              // Swapping the two would announce a change that has not been made yet.
              void audioChoice.set(isOn)
              connection.picture.changeSound()
            }}
            switchTestID="remoteDesktop.audioSwitch"
          />
        ) : null}
        <FloatingPictureRow testID="remoteDesktop.pictureInPictureSwitch" />
      </SettingsGroup>
    </>
  )
}
