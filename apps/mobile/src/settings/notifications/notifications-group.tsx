/*
 * Shows the notification settings and saves what the user changes. useNotificationPreferences
 * reads the preferences on mount, and each change goes through `change`, which writes and then
 * reads everything again, so the rows show what is stored and not what was tapped. Switching on
 * asks the system first and then registers the device; switching off stores the choice before the
 * cloud is told. The rows for preview and background appear only while notifications are on.
 */
import { useCallback, useEffect, useState } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { SettingsSwitchRow } from '@/ui/settings-rows/settings-rows'
import { SettingsChoiceRow } from '../appearance/settings-choice-row'
import {
  CHAT_BACKGROUND_MODES,
  type ChatBackgroundMode,
  isChatBackgroundSupported,
  readChatBackgroundMode,
  writeChatBackgroundMode,
} from './background/background-mode'
import { notificationService } from './notification-service'
import {
  readPushEnabled,
  readPushPreviewEnabled,
  writePushEnabled,
  writePushPreviewEnabled,
} from './push/push-preferences'
import { enablePushNotifications, isPushSupported, syncPushRegistration } from './push/push-registration'

interface Preferences {
  enabled: boolean
  preview: boolean
  background: ChatBackgroundMode
}

async function readPreferences(): Promise<Preferences> {
  const [enabled, permission, preview, background] = await Promise.all([
    readPushEnabled(),
    notificationService.getPermission(),
    readPushPreviewEnabled(),
    readChatBackgroundMode(),
  ])
  // A stored yes without the system's permission shows as off, for instance after the user took
  // the permission away in the system's settings.
  return { enabled: enabled && permission.granted, preview, background }
}

/** Whether tasks may call the user, and how much they say. */
export function NotificationsGroup() {
  return isPushSupported() ? <NotificationSettings /> : null
}

function NotificationSettings() {
  const { t } = useTranslation()
  const { preferences, busy, isRefused, change, setEnabled } = useNotificationPreferences()
  // False as well before the first read, while the preferences are still null.
  const isOn = preferences?.enabled === true
  return (
    <SettingsGroup
      title={t('settings.notifications.sectionTitle')}
      footer={t(`settings.notifications.${notificationService.needOpenApp ? 'hintWhileOpen' : 'hint'}`)}
      messages={[isRefused && { text: t('settings.notifications.refused'), testID: 'settings.notifications.refused' }]}
      testID="settings.notifications"
    >
      <SettingsSwitchRow
        label={t('settings.notifications.enabled')}
        value={isOn}
        disabled={!preferences || busy}
        onValueChange={setEnabled}
        switchTestID="settings.notifications.enabled"
      />
      {isOn ? (
        <SettingsSwitchRow
          label={t('settings.notifications.preview')}
          value={preferences.preview}
          onValueChange={(preview) => change(() => writePushPreviewEnabled(preview))}
          switchTestID="settings.notifications.preview"
        />
      ) : null}
      {isOn && isChatBackgroundSupported() && !notificationService.needOpenApp ? (
        <SettingsChoiceRow
          label={t('settings.notifications.background')}
          options={CHAT_BACKGROUND_MODES.map((id) => ({ id, label: t(`settings.notifications.backgroundMode.${id}`) }))}
          value={preferences.background}
          onChange={(mode) => change(() => writeChatBackgroundMode(mode))}
          testID="settings.notifications.background"
        />
      ) : null}
    </SettingsGroup>
  )
}

function useNotificationPreferences() {
  const { t } = useTranslation()
  const { apiFetch } = useAuth()
  const [preferences, setPreferences] = useState<Preferences | null>(null)
  const [busy, setBusy] = useState(false)
  const [isRefused, setRefused] = useState(false)
  const read = useCallback(async () => setPreferences(await readPreferences()), [])
  // If the first read fails, the preferences stay null and the switch stays disabled.
  useEffect(() => void read().catch(() => undefined), [read])

  const change = async (write: () => Promise<unknown>) => {
    // Disables the main switch until the write and the read after it are over, so that switching
    // on and off can't overlap by taps on it.
    setBusy(true)
    try {
      await write()
    } catch {
      showAlert({ title: t('settings.saveFailed') })
    } finally {
      // Runs after a failure too, which puts the switch back to the stored value. Its own error is
      // dropped, or else busy would never be cleared.
      await read().catch(() => undefined)
      setBusy(false)
    }
  }
  const switchOn = async () => {
    // Asked first: a browser answers only within the tap.
    const permission = await notificationService.requestPermission()
    // A refusal is no error: the message appears without an alert, and nothing is written or
    // registered.
    setRefused(!permission.granted)
    // onEnabled comes as soon as the preference is written, so the switch can show as on while the
    // registration still runs.
    if (permission.granted) await enablePushNotifications({ apiFetch, onEnabled: () => void read() })
  }
  const switchOff = async () => {
    setRefused(false)
    // Stored first, so that notifications are off on this device even when the request below
    // fails.
    await writePushEnabled(false)
    // What can't be taken back now is taken back with the next return to the app.
    await syncPushRegistration({ enabled: false, apiFetch }).catch(() => undefined)
  }
  return {
    ...{ preferences, busy, isRefused },
    // The promise may be dropped, because change itself catches what the write throws.
    change: (write: () => Promise<unknown>) => void change(write),
    setEnabled: (enabled: boolean) => void change(enabled ? switchOn : switchOff),
  }
}
