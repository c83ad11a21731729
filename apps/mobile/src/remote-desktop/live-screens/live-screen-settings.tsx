import { useTranslation } from '@/i18n/use-translation'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { DisplaySettings } from '../operations/display-settings'
import { FloatingPictureRow } from '../operations/floating-picture-row'
import { useDesktopSession } from '../session/session-context'

/** What can be chosen for a device's screen: it has no size and no security of its own. */
export function LiveScreenSettings() {
  const { t } = useTranslation()
  const { state } = useDesktopSession()
  const { ready } = state.floating
  return (
    <>
      <SettingsGroup
        footer={ready ? t('remoteDesktop.pictureInPictureHint') : undefined}
        messages={[state.notice !== null && { text: t(`remoteDesktop.${state.notice}`) }]}
      >
        <FloatingPictureRow testID="liveScreen.background" />
      </SettingsGroup>
      <DisplaySettings />
    </>
  )
}
