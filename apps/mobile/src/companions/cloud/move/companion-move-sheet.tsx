/*
 * Joins the switch sheet, which chooses the target and sends the companion, with the hook that
 * follows it to its new home.
 */
import type { CompanionCloudRemoteTarget } from 'tamber-shared/companion-cloud'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { CloudHomeSwitchSheet } from './cloud-home-switch-sheet'
import type { CompanionMove } from './companion-moves'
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
  const { name } = companion
  const { t } = useTranslation()
  const follow = useFollowCompanion()
  // The sheet stays open until following has ended and closes either way. Only then does the alert
  // for a companion that has not arrived come up, so the two never overlap here.
  const goAfter = async ({ name: device }: CompanionCloudRemoteTarget, move: CompanionMove) => {
    const hasArrived = await follow(move)
    onClose()
    if (!hasArrived) showAlert({ title: name, message: t('devices.cloudCompanion.switchTimeout', { name, device }) })
  }
  return (
    <CloudHomeSwitchSheet {...companion} {...{ visible, onClose }} onMoved={(...moved) => void goAfter(...moved)} />
  )
}
