/*
 * Shows up to three groups: fitting the display to the phone, the video quality, and the list of
 * resolutions. The modes are read from the connection on mount and again whenever the leased size
 * or the fitted state changes, which keeps the mark on the current mode up to date. Fitting and
 * choosing a mode both run through `change`, sharing one busy flag and one failure flag.
 */
import { useEffect, useState } from 'react'
import { type DesktopDisplayMode, REMOTE_DESKTOP_VIDEO_QUALITIES } from 'tamber-shared/remote-desktop/protocol'
import { useTranslation } from '@/i18n/use-translation'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow, SettingsSwitchRow } from '@/ui/settings-rows/settings-rows'
import { useDesktopSession } from '../session/session-context'
import { Choice } from './choice'

const sizeOf = ({ width, height }: { width: number; height: number }) => `${width} × ${height}`

/** The size in which the computer shows its display to this phone; it has its own again afterwards. */
export function DisplaySettings() {
  const { connection, state } = useDesktopSession()
  const { t } = useTranslation()
  const { lease, capabilities, isFitted } = state
  const [modes, setModes] = useState<DesktopDisplayMode[]>([])
  const [isBusy, setBusy] = useState(false)
  const [hasFailed, setFailed] = useState(false)
  // A string compares by value, so a new lease object of equal size, say "1920 × 1080" again, does
  // not make the effect read the modes anew.
  const size = lease ? sizeOf(lease.display) : ''
  // biome-ignore lint/correctness/useExhaustiveDependencies: another size makes another mode the current one
  useEffect(() => {
    // Cleared on cleanup, so a slow answer to an earlier read can neither overwrite the modes of a
    // later one nor set state after unmount.
    let isCurrent = true
    connection.displaySize.modes().then(
      (read) => isCurrent && setModes(read),
      () => isCurrent && setFailed(true),
    )
    return () => {
      isCurrent = false
    }
  }, [connection, size, isFitted])
  // Clears the last failure before it starts, and frees the rows again whether the work succeeds
  // or fails. The row of the current mode never gets here, since its press stops at
  // `mode.current`.
  const change = (work: () => Promise<void>) => {
    setBusy(true)
    setFailed(false)
    work()
      .catch(() => setFailed(true))
      .finally(() => setBusy(false))
  }
  // The size can be changed only while this phone controls the computer, and one change at a time.
  const disabled = isBusy || !lease?.controlling
  return (
    <>
      {capabilities?.viewerDisplay && capabilities.viewerDisplayRestore ? (
        <SettingsGroup messages={[hasFailed && { text: t('remoteDesktop.settingFailed') }]}>
          <SettingsSwitchRow
            label={t('remoteDesktop.fitDisplay')}
            value={isFitted}
            disabled={disabled}
            onValueChange={(isOn) => change(() => connection.displaySize.fitToPhone(isOn))}
            switchTestID="remoteDesktop.fitDisplaySwitch"
          />
        </SettingsGroup>
      ) : null}
      {capabilities?.videoSettings ? (
        <SettingsGroup>
          <Choice
            label={t('remoteDesktop.quality')}
            value={state.quality}
            options={REMOTE_DESKTOP_VIDEO_QUALITIES.map((id) => ({ id, label: t(`remoteDesktop.quality_${id}`) }))}
            onChange={(quality) => connection.picture.setQuality(quality)}
            testID="remoteDesktop.quality"
          />
        </SettingsGroup>
      ) : null}
      {modes.length > 0 ? (
        <SettingsGroup title={t('remoteDesktop.resolution')}>
          {modes.map((mode) => (
            <ActionInfoRow
              key={mode.id}
              chosen={mode.current}
              disabled={disabled}
              label={sizeOf(mode)}
              onPress={() => mode.current || change(() => connection.displaySize.choose(mode))}
              testID={`remoteDesktop.mode.${mode.width}x${mode.height}`}
            />
          ))}
        </SettingsGroup>
      ) : null}
    </>
  )
}
