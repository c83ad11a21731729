/*
 * Offers the settings rows that lead to the voice dictionary and, where speaker models are
 * available, to the speaker filter.
 */
import { useTranslation } from '@/i18n/use-translation'
import { speakerModels } from '@/platform/sound/speaker-models'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow } from '@/ui/settings-rows/settings-rows'
import { isMobileRealtimeAudioAvailable } from '@/voice/capture/capture'

/** Where people can't speak to the app, there is nothing to set. */
export function VoiceGroup() {
  const { t } = useTranslation()
  const push = useGuardedPush()
  // Stands after the hooks, because React needs them called in the same order on every render.
  // Returning null drops the title along with the rows, so no empty group remains.
  if (!isMobileRealtimeAudioAvailable()) return null
  return (
    <SettingsGroup title={t('settings.voiceInput.sectionTitle')} testID="settings.voice">
      <ActionInfoRow
        label={t('settings.voiceDictionary.screenTitle')}
        onPress={() => push('/settings/voice-dictionary')}
        testID="settings.voiceDictionary"
      />
      {speakerModels.isAvailable() ? (
        <ActionInfoRow
          label={t('settings.voiceSpeakerFilter.screenTitle')}
          onPress={() => push('/settings/voice-speaker-filter')}
          testID="settings.voiceSpeakerFilter"
        />
      ) : null}
    </SettingsGroup>
  )
}
