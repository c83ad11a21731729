import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { SettingsSwitchRow } from '@/ui/settings-rows/settings-rows'
import { floatingChoices } from '../preferences/stored-choices'
import { useDesktopSession } from '../session/session-context'

/** Whether the picture may go on in a small window. Can always be taken back, also where no such window opens now. */
export function FloatingPictureRow({ testID }: { testID: string }) {
  const { t } = useTranslation()
  const { state, subject } = useDesktopSession()
  const choice = subject.screen ? floatingChoices.liveScreen : floatingChoices.desktop
  const isOn = useStore(choice)
  const isPossible = state.capabilities?.backgroundViewing === true && state.floating.ready
  if (!isPossible && !isOn) return null
  return (
    <SettingsSwitchRow
      label={t('remoteDesktop.pictureInPicture')}
      value={isOn}
      onValueChange={(next) => void choice.set(next)}
      switchTestID={testID}
    />
  )
}
