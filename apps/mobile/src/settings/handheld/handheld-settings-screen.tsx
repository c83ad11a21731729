/*
 * Lays out the handheld page from the shared settings and a single look at the device. Changes
 * from toggles, key rows and key capture all go through the same `save`, which stores them; the
 * store then renders the page anew with the result. The voice key and display groups appear only
 * while the mode is on, whereas the list of controls and the reset row stay in view.
 */
import { useEffect } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow, InfoRow } from '@/ui/settings-rows/settings-rows'
import { SettingsFrame } from '../settings-frame'
import { KeyOptionRow, ToggleRow } from './handheld-rows'
import {
  HANDHELD_VOICE_KEY_OPTIONS,
  type HandheldSettings,
  handheldKeyLabel,
  hydrateHandheldSettings,
  resetHandheldSettings,
  useHandheldSettings,
} from './handheld-settings'
import { useHandheldDevice, useKeyCapture, useSaveHandheldSettings } from './use-handheld-device'

/**
 * A captured name comes first; without one the code decides: 104 reads `L2`, and 96, which has no
 * label, reads `#96`.
 */
const voiceKeyLabel = ({ voiceKeyName, voiceKeyCode }: HandheldSettings) =>
  voiceKeyName || handheldKeyLabel(voiceKeyCode)

/** How a device with the keys of a game controller drives the app. */
export function HandheldSettingsScreen() {
  const { t } = useTranslation()
  const { hydrated, settings } = useHandheldSettings()
  const { module, secondaryDisplay, gamepad } = useHandheldDevice()
  const { report, save } = useSaveHandheldSettings()
  // A captured key arrives as a patch with code and name, so `save` can take it as it is.
  const capture = useKeyCapture(module, save)
  useEffect(() => void hydrateHandheldSettings(), [])
  // Before hydration the page shows defaults, and a press would answer a value that the user may
  // never have chosen. Without the module there is nothing to drive.
  const isLocked = !module || !hydrated
  return (
    <SettingsFrame title={t('settings.handheld.title')} testID="settings.handheld">
      <SettingsGroup footer={t('settings.handheld.hint')}>
        <ToggleRow
          disabled={isLocked}
          label={t('settings.handheld.label')}
          onValueChange={(enabled) => save({ enabled })}
          testID="settings.handheld.toggle"
          value={settings.enabled}
        />
      </SettingsGroup>
      {settings.enabled ? <VoiceKeyGroup settings={settings} capture={capture} onSave={save} /> : null}
      {settings.enabled ? (
        <DisplayGroup
          hasSecondary={secondaryDisplay !== null}
          isUsed={settings.useSecondaryDisplay}
          onChange={(useSecondaryDisplay) => save({ useSecondaryDisplay })}
        />
      ) : null}
      <ControlsGroup gamepad={gamepad} voiceKey={voiceKeyLabel(settings)} />
      <SettingsGroup>
        <ActionInfoRow
          accessibilityLabel={t('settings.handheld.reset')}
          chevron={false}
          disabled={isLocked}
          label={t('settings.handheld.reset')}
          onPress={() => {
            // A capture still running could store the next pressed key over the defaults, so it
            // ends before the reset.
            capture.stop()
            // Reset bypasses `save`, which takes a patch, but a failure shows the same alert
            // through `report`.
            report(resetHandheldSettings())
          }}
          testID="settings.handheld.reset"
        />
      </SettingsGroup>
    </SettingsFrame>
  )
}

/**
 * `capture` comes from the screen rather than from a hook in the group, because the reset row must
 * be able to stop it too.
 */
interface VoiceKeyProps {
  settings: HandheldSettings
  capture: ReturnType<typeof useKeyCapture>
  onSave(patch: Partial<HandheldSettings>): void
}

/**
 * One row both starts and cancels a capture, and its value is blank while waiting for a key. A
 * stored code outside the fixed options, such as 96, gets an extra selected row on top, so the
 * list still shows what is chosen; pressing that row does nothing.
 */
function VoiceKeyGroup({ settings, capture, onSave }: VoiceKeyProps) {
  const { t } = useTranslation()
  const { isCapturing, start, stop } = capture
  const { voiceKeyCode } = settings
  const name = voiceKeyLabel(settings)
  return (
    <SettingsGroup title={t('settings.handheld.voiceKey.title')} footer={t('settings.handheld.voiceKey.hint')}>
      <ActionInfoRow
        accessibilityLabel={t('settings.handheld.voiceKey.capture')}
        chevron={false}
        label={t(`settings.handheld.voiceKey.${isCapturing ? 'capturing' : 'capture'}`)}
        onPress={isCapturing ? stop : start}
        testID="settings.handheld.voiceKey.capture"
        value={isCapturing ? '' : name}
      />
      {HANDHELD_VOICE_KEY_OPTIONS.includes(voiceKeyCode) ? null : (
        <KeyOptionRow selected label={name} onPress={() => undefined} />
      )}
      {HANDHELD_VOICE_KEY_OPTIONS.map((code) => (
        <KeyOptionRow
          key={code}
          label={handheldKeyLabel(code)}
          // The name of a key that was captured earlier belongs to that key.
          onPress={() => onSave({ voiceKeyCode: code, voiceKeyName: undefined })}
          selected={code === voiceKeyCode}
        />
      ))}
    </SettingsGroup>
  )
}

interface DisplayProps {
  hasSecondary: boolean
  isUsed: boolean
  onChange(isUsed: boolean): void
}

/**
 * Without a second display the toggle gives way to a plain line, while the stored wish stays
 * untouched. `hasSecondary` comes from the look taken when the page opened, so a display attached
 * later shows up only after reopening.
 */
function DisplayGroup({ hasSecondary, isUsed, onChange }: DisplayProps) {
  const { t } = useTranslation()
  return (
    <SettingsGroup
      title={t('settings.handheld.display.title')}
      footer={t(`settings.handheld.display.${hasSecondary ? 'hint' : 'none'}`)}
    >
      {hasSecondary ? (
        <ToggleRow
          label={t('settings.handheld.display.secondary')}
          onValueChange={onChange}
          testID="settings.handheld.display.toggle"
          value={isUsed}
        />
      ) : (
        <InfoRow label={t('settings.handheld.display.current')} value={t('settings.handheld.display.single')} />
      )}
    </SettingsGroup>
  )
}

/**
 * Lists what each control does. Only the first and the voice row depend on the device or the
 * settings; the rest is fixed text.
 */
function ControlsGroup({ gamepad, voiceKey }: { gamepad: string | null; voiceKey: string }) {
  const { t } = useTranslation()
  // Shortens the keys: `text('moveKeys')` looks up `settings.handheld.controls.moveKeys`.
  const text = (key: string) => t(`settings.handheld.controls.${key}`)
  // Each entry is a label and a value. The rows appear in the order written here, and the property
  // name serves as React key and as the end of the test ID.
  const rows = {
    gamepad: [text('gamepad'), gamepad ?? text('noGamepad')],
    move: [text('moveKeys'), text('move')],
    confirm: ['A', text('confirm')],
    back: ['B', text('back')],
    voice: [voiceKey, text('voice')],
    scroll: [text('scrollKeys'), text('scroll')],
    page: ['L1 / R1', text('page')],
  }
  return (
    <SettingsGroup title={text('title')}>
      {Object.entries(rows).map(([id, [label = '', value = '']]) => (
        <InfoRow key={id} label={label} value={value} testID={`settings.handheld.controls.${id}`} />
      ))}
    </SettingsGroup>
  )
}
