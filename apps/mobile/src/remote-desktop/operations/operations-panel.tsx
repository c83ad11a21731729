import { useState } from 'react'
import { REMOTE_DESKTOP_IDLE_MINUTES } from 'tamber-shared/remote-desktop/protocol'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { remotePresentation } from '@/platform/device/remote-presentation'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow, SettingsSwitchRow } from '@/ui/settings-rows/settings-rows'
import type { DesktopConnection, DesktopState } from '../connection/desktop-connection'
import { computerChoices, inputModeChoice } from '../preferences/stored-choices'
import { RemoteDesktopPanel } from '../toolbar/panel'
import type { InputMode } from '../viewer/viewer-messages'
import { Choice } from './choice'
import { DisplaySettings } from './display-settings'

type Page = 'controls' | 'display' | 'security'

interface OperationsPanelProps {
  connection: DesktopConnection
  state: DesktopState
  deviceId: string
  deviceName: string
  landscape: boolean
  onClose: () => void
  clipboardNotice: string | null
  onDisconnect: () => void
}

/** How the phone works the computer, what of it is shown, and how it is left behind. */
export function OperationsPanel(props: OperationsPanelProps) {
  const { connection, state, deviceName, landscape, onClose } = props
  const { t } = useTranslation()
  const [page, setPage] = useState<Page>('controls')
  const titles = { controls: 'operations', display: 'displaySettings', security: 'security' }
  const { lease, capabilities } = state
  const disconnect = (
    <SettingsGroup>
      <ActionInfoRow
        destructive
        chevron={false}
        label={t('remoteDesktop.disconnect')}
        onPress={props.onDisconnect}
        testID="remoteDesktop.disconnect"
      />
    </SettingsGroup>
  )
  return (
    <RemoteDesktopPanel
      landscape={landscape}
      title={t(`remoteDesktop.${titles[page]}`)}
      caption={`${deviceName} · ${t(`remoteDesktop.${state.status}`)}`}
      page={page}
      onClose={onClose}
      onBack={page === 'controls' ? undefined : () => setPage('controls')}
      footer={disconnect}
    >
      {page === 'controls' ? (
        <>
          <ControlSettings connection={connection} state={state} />
          <SettingsGroup>
            {lease?.controlling ? (
              <ActionInfoRow
                label={t('remoteDesktop.displaySettings')}
                onPress={() => setPage('display')}
                testID="remoteDesktop.displaySettings"
              />
            ) : null}
            {capabilities?.lockOnExit || capabilities?.idleLock || capabilities?.clipboardSync ? (
              <ActionInfoRow
                label={t('remoteDesktop.security')}
                onPress={() => setPage('security')}
                testID="remoteDesktop.security"
              />
            ) : null}
          </SettingsGroup>
        </>
      ) : null}
      {page === 'display' ? <DisplaySettings connection={connection} state={state} /> : null}
      {page === 'security' ? <SecuritySettings {...props} /> : null}
    </RemoteDesktopPanel>
  )
}

interface SectionProps {
  connection: DesktopConnection
  state: DesktopState
}

function ControlSettings({ connection, state: { lease, viewOnly, capabilities } }: SectionProps) {
  const { t } = useTranslation()
  const mode = useStore(inputModeChoice)
  const displays = capabilities?.displays ?? []
  const nameOf = (id?: string) => {
    const at = displays.findIndex((display) => display.id === id)
    return displays[at]?.name ?? `${t('remoteDesktop.display')} ${at + 1}`
  }
  return (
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
          void inputModeChoice.set(chosen)
          connection.setInputMode(chosen)
        }}
        testID="remoteDesktop.inputMode"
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
  )
}

function SecuritySettings({ connection, state: { capabilities }, deviceId, clipboardNotice }: OperationsPanelProps) {
  const { t } = useTranslation()
  const choices = computerChoices(deviceId)
  const lockOnExit = useStore(choices.lockOnExit)
  const idleMinutes = useStore(choices.idleMinutes)
  const clipboardSync = useStore(choices.clipboardSync)
  const minutes = (count: number) =>
    count === 0 ? t('remoteDesktop.idleNever') : t('remoteDesktop.idleMinutes', { count })
  return (
    <SettingsGroup messages={[clipboardNotice !== null && { text: t(`remoteDesktop.${clipboardNotice}`) }]}>
      {capabilities?.clipboardSync && remotePresentation ? (
        <SettingsSwitchRow
          label={t('remoteDesktop.clipboardSync')}
          value={clipboardSync}
          onValueChange={(isOn) => void choices.clipboardSync.set(isOn)}
          switchTestID="remoteDesktop.clipboardSyncSwitch"
        />
      ) : null}
      {capabilities?.lockOnExit ? (
        <SettingsSwitchRow
          label={t('remoteDesktop.lockOnExit')}
          value={lockOnExit}
          onValueChange={(isOn) => {
            void choices.lockOnExit.set(isOn)
            connection.reportPreferences()
          }}
          switchTestID="remoteDesktop.lockOnExitSwitch"
        />
      ) : null}
      {capabilities?.idleLock ? (
        <Choice
          label={t('remoteDesktop.idleTimeout')}
          value={String(idleMinutes)}
          options={REMOTE_DESKTOP_IDLE_MINUTES.map((count) => ({ id: String(count), label: minutes(count) }))}
          onChange={(chosen) => {
            void choices.idleMinutes.set(Number(chosen))
            connection.reportPreferences()
          }}
          testID="remoteDesktop.idleTimeout"
        />
      ) : null}
    </SettingsGroup>
  )
}
