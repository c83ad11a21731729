import { Plus } from 'lucide-react-native'
import { useState } from 'react'
import { BotGroupCreateSheet } from '@/chat/create/create-group-sheet'
import { BotGroupMenu } from '@/chat/menu/bot-group-menu'
import { useTranslation } from '@/i18n/use-translation'
import { openManualChatInvite } from '@/invitations/chat-invite'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'

interface MenuProps {
  /** The computers on which groups can be made. */
  targets: readonly RemoteResourceTarget[]
  onOpenGroup(host: RemoteResourceTarget, groupId: string): void
}

/** What makes the list of teammates longer: a new group, or an invitation to one. */
export function TeammatesMenu({ targets, onOpenGroup }: MenuProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const [host, setHost] = useState<RemoteResourceTarget>()
  const [isCreating, setCreating] = useState(false)
  const names = targets.map(({ deviceId, deviceName }) => ({ deviceId, name: deviceName }))
  const sections = [
    { id: 'invitation', options: [{ id: INVITATION, title: t('groupChat.invitation.enterLink') }] },
    {
      id: 'group',
      title: t('groupChat.create.title'),
      options: targets.map(({ deviceId, deviceName, offline }) => ({
        id: `group:${deviceId}`,
        title: deviceDisplayName(deviceId, deviceName, names),
        ...(offline && { disabled: true }),
      })),
    },
  ]
  const select = (id: string) => {
    if (id === INVITATION) openManualChatInvite()
    const target = targets.find(({ deviceId }) => id === `group:${deviceId}`)
    if (!target) return
    setHost(target)
    setCreating(true)
  }
  return (
    <>
      <BotGroupMenu
        title={t('devices.list.menu.teammates')}
        sections={sections.filter(({ options }) => options.length > 0)}
        onSelect={select}
        accessibilityLabel={t('groupChat.list.add')}
        testID="home.teammates.menu"
      >
        {(open) => (
          <Touchable
            accessibilityLabel={t('groupChat.list.add')}
            onPress={open}
            testID="home.teammates.menuButton"
            style={{ height: 48, justifyContent: 'center', paddingHorizontal: spacing.sm }}
          >
            <Plus size={iconSize.md} strokeWidth={iconStroke.medium} color={colors.textSecondary} />
          </Touchable>
        )}
      </BotGroupMenu>
      <MountOnFirstOpen open={isCreating}>
        {() => (
          <BotGroupCreateSheet
            visible={isCreating}
            host={host}
            onClose={() => setCreating(false)}
            onCreated={(groupId) => host && onOpenGroup(host, groupId)}
          />
        )}
      </MountOnFirstOpen>
    </>
  )
}

const INVITATION = 'invite'
