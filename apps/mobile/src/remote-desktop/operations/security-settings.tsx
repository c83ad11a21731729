/*
 * Offers the privacy screen, muting, clipboard sync, locking on exit and the idle timeout. The
 * first three are run by the session's `safety` object, which supplies their availability, values
 * and handlers. The last two are choices stored per device: each change is written to the store
 * and then reported through the connection. Groups and rows appear according to what is available.
 */
import { REMOTE_DESKTOP_IDLE_MINUTES } from 'tamber-shared/remote-desktop/protocol'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow, SettingsSwitchRow } from '@/ui/settings-rows/settings-rows'
import { supportsAutoUnlock } from '../credentials/auto-unlock'
import { computerChoices } from '../preferences/stored-choices'
import { useDesktopSession } from '../session/session-context'
import { Choice } from './choice'

/** What people at the desk see and hear meanwhile, and how the computer is left behind. */
export function SecuritySettings() {
  const { t } = useTranslation()
  const { connection, state, deviceId, safety } = useDesktopSession()
  const { capabilities } = state
  // Looked up by device id, so one computer's lock and idle settings do not apply to another.
  const choices = computerChoices(deviceId)
  const lockOnExit = useStore(choices.lockOnExit)
  const idleMinutes = useStore(choices.idleMinutes)
  const { privacyActive, safetyNotice } = safety
  // There is one notice for all safety settings, and its prefix decides where it shows: those
  // beginning with "clipboardSync" go under the clipboard switch, others under the first group.
  // The comparison with true turns the undefined of a missing notice into false. The retry row
  // needs both such a notice and sync switched on.
  const isClipboardTrouble = safetyNotice?.startsWith('clipboardSync') === true
  // Decides only about the footer: where locking on exit is offered but automatic unlocking is not
  // supported, it carries the hint about the password.
  const unlocks = supportsAutoUnlock(capabilities?.platform ?? '')
  // Zero stands for no timeout and has its own text, so it is never put into the sentence with a
  // count.
  const minutes = (count: number) =>
    count === 0 ? t('remoteDesktop.idleNever') : t('remoteDesktop.idleMinutes', { count })
  return (
    <>
      <SettingsGroup
        footer={privacyActive ? t('remoteDesktop.privacyOn') : undefined}
        footerTestID="remoteDesktop.privacyOn"
        messages={[safetyNotice !== null && !isClipboardTrouble && { text: t(`remoteDesktop.${safetyNotice}`) }]}
      >
        {safety.privacyAvailable ? (
          <SettingsSwitchRow
            label={t('remoteDesktop.privacyScreen')}
            value={safety.privacy}
            onValueChange={safety.onPrivacy}
            switchTestID="remoteDesktop.privacySwitch"
          />
        ) : null}
        {safety.hostMuteAvailable ? (
          <SettingsSwitchRow
            label={t('remoteDesktop.hostMute')}
            value={safety.hostMute}
            onValueChange={safety.onHostMute}
            switchTestID="remoteDesktop.hostMuteSwitch"
          />
        ) : null}
      </SettingsGroup>
      {safety.clipboardSyncAvailable ? (
        <SettingsGroup messages={[isClipboardTrouble && { text: t(`remoteDesktop.${safetyNotice}`) }]}>
          <SettingsSwitchRow
            label={t('remoteDesktop.clipboardSync')}
            value={safety.clipboardSync}
            onValueChange={safety.onClipboardSync}
            switchTestID="remoteDesktop.clipboardSyncSwitch"
          />
          {safety.clipboardSync && isClipboardTrouble ? (
            <ActionInfoRow
              chevron={false}
              label={t('remoteDesktop.clipboardSyncRetry')}
              onPress={safety.onClipboardSyncRetry}
              testID="remoteDesktop.clipboardSyncRetry"
            />
          ) : null}
        </SettingsGroup>
      ) : null}
      <SettingsGroup footer={capabilities?.lockOnExit && !unlocks ? t('remoteDesktop.unlockByPassword') : undefined}>
        {capabilities?.lockOnExit ? (
          <SettingsSwitchRow
            label={t('remoteDesktop.lockOnExit')}
            value={lockOnExit}
            onValueChange={(isOn) => {
              // The report carries no arguments, so the new value has to be set before it. The
              // write itself is not waited for.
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
              // `Choice` works with string ids, so the minutes go in as text and come back as a
              // number: 5 is offered as "5" and stored as 5. As with locking, the report follows
              // the write.
              void choices.idleMinutes.set(Number(chosen))
              connection.reportPreferences()
            }}
            testID="remoteDesktop.idleTimeout"
          />
        ) : null}
      </SettingsGroup>
    </>
  )
}
