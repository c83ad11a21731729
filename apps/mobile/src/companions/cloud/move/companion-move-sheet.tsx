import type { CompanionCloudRemoteTarget } from 'tamber-shared/companion-cloud'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { CloudHomeSwitchSheet } from './cloud-home-switch-sheet'
import { useFollowCompanion } from './use-follow-companion'

interface MoveProps {
  visible: boolean
  onClose(): void
  botId: string
  name: string
  homeDeviceId: string
  homeName: string
}

/** Moves a companion and goes after it: its conversation opens on the computer where it has arrived. */
export function CompanionMoveSheet({ visible, onClose, ...companion }: MoveProps) {
  const { botId, name, homeDeviceId, homeName } = companion
  const { t } = useTranslation()
  const follow = useFollowCompanion()
  const goAfter = async ({ deviceId, name: device }: CompanionCloudRemoteTarget) => {
    const from = { deviceId: homeDeviceId, name: homeName }
    // Its home was there to let it go: no message waits for it.
    const hasArrived = await follow({ botId, from, to: { deviceId, name: device }, conversationId: null })
    onClose()
    if (!hasArrived) showAlert({ title: name, message: t('devices.cloudCompanion.switchTimeout', { name, device }) })
  }
  return <CloudHomeSwitchSheet {...companion} {...{ visible, onClose }} onMoved={(target) => void goAfter(target)} />
}
