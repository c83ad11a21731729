/*
 * Offers the way from the home to a computer's screen. One function narrows the home's device
 * filters to the computers that can be opened, and the button turns that list into nothing, a
 * plain button or a menu, depending on its length.
 */
import { Monitor } from 'lucide-react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { NativePullDownMenu } from '@/ui/menus/pull-down-menu'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import type { MobileHomePresentation } from '../../data/list/home-presentation-types'

interface Computer {
  deviceId: string
  label: string
}

/** Those whose screens the home can open now: the one that it is about, or all that are there. */
export function computersWithScreen({ deviceFilters, selectedDeviceId }: MobileHomePresentation): Computer[] {
  // An entry without a device id, such as one that stands for no single computer, is dropped. With
  // A and C available and B not, no selection gives A and C, selecting A gives A, and selecting B
  // gives none.
  return deviceFilters.flatMap(({ deviceId, label, available }) =>
    deviceId && available && (!selectedDeviceId || selectedDeviceId === deviceId) ? [{ deviceId, label }] : [],
  )
}

/** Opens a computer's screen; asks which one where there are several. */
export function RemoteDesktopButton({ computers, testID }: { computers: Computer[]; testID: string }) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const push = useGuardedPush()
  // The menu reports just an id, so the label for the route is looked up in the current list. An
  // id that is no longer there opens nothing.
  const open = (deviceId: string | undefined) => {
    const computer = computers.find((candidate) => candidate.deviceId === deviceId)
    if (!computer) return
    const params = { deviceId: computer.deviceId, deviceName: computer.label }
    push({ pathname: '/devices/desktop/[deviceId]', params })
  }
  if (computers.length === 0) return null
  // Serves alone or as the face of the menu. It carries the test id only when alone; otherwise the
  // menu has it, so that the id is not found twice.
  const button = (
    <HomeHeaderGlassButton
      accessibilityLabel={t('remoteDesktop.title')}
      onPress={() => open(computers[0]?.deviceId)}
      testID={computers.length === 1 ? testID : undefined}
    >
      <Monitor size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
    </HomeHeaderGlassButton>
  )
  if (computers.length === 1) return button
  // Device ids double as action ids, which lets `open` handle the choice directly.
  return (
    <NativePullDownMenu
      accessibilityLabel={t('remoteDesktop.title')}
      actions={computers.map(({ deviceId, label }) => ({ id: deviceId, title: label }))}
      onAction={open}
      testID={testID}
    >
      {button}
    </NativePullDownMenu>
  )
}
