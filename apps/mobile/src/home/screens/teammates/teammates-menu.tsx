/*
 * Puts a pull-down menu behind a plus button, with an entry for an invitation and then one inline
 * section for each kind that has computers to offer. The menu reports a choice as a plain id, so
 * the handler compares that id with the ones it would build for each section and hands the
 * matching kind and computer to `onAsk`. The builder of the computer entries takes its id scheme
 * as a parameter, so it isn't tied to this menu's ids.
 */
import { Plus } from 'lucide-react-native'
import { useTranslation } from '@/i18n/use-translation'
import { openManualChatInvite } from '@/invitations/chat-invite'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { NativePullDownMenu } from '@/ui/menus/pull-down-menu'
import type { PullDownMenuAction } from '@/ui/menus/pull-down-menu-action'
import type { AskedTeammates } from './teammate-sheets'

interface MenuProps {
  /** The computers on which teammates, and groups of them, can be made. */
  createTargets: readonly RemoteResourceTarget[]
  groupTargets: readonly RemoteResourceTarget[]
  onAsk(asked: AskedTeammates): void
}

const INVITATION = 'invite'

/** What makes the list of teammates longer: a new one, a new group, or an invitation to one. */
export function TeammatesMenu({ createTargets, groupTargets, onAsk }: MenuProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  // Kinds without a computer are dropped here, before both the entries and the lookup in `select`,
  // so no section is ever empty.
  const sections = [
    { kind: 'bot' as const, title: t('devices.companionCreate.title'), targets: createTargets },
    { kind: 'group' as const, title: t('groupChat.create.title'), targets: groupTargets },
  ].filter(({ targets }) => targets.length > 0)
  // The kind is part of each entry's id because one computer can stand in both sections: `bot:abc`
  // and `group:abc` are different choices.
  const actions: PullDownMenuAction[] = sections.map(({ kind, title, targets }) => ({
    ...{ id: kind, title, displayInline: true },
    subactions: computerActions(targets, (deviceId) => `${kind}:${deviceId}`),
  }))
  // Ids are rebuilt and compared rather than split, so a device id that contains a colon still
  // matches. An id that fits nothing is ignored.
  const select = (id: string) => {
    if (id === INVITATION) return openManualChatInvite()
    for (const { kind, targets } of sections) {
      const host = targets.find(({ deviceId }) => id === `${kind}:${deviceId}`)
      if (host) onAsk({ kind, host })
    }
  }
  return (
    <NativePullDownMenu
      accessibilityLabel={t('devices.list.a11y.addTeammates')}
      actions={[{ id: INVITATION, title: t('groupChat.invitation.enterLink') }, ...actions]}
      onAction={select}
      testID="home.teammates.menu"
    >
      <Touchable
        accessibilityLabel={t('devices.list.a11y.addTeammates')}
        testID="home.teammates.menuButton"
        style={{ height: 48, justifyContent: 'center', paddingHorizontal: spacing.sm }}
      >
        <Plus size={iconSize.md} strokeWidth={iconStroke.medium} color={colors.textSecondary} />
      </Touchable>
    </NativePullDownMenu>
  )
}

/** One entry for each computer; those that are away can't be chosen. */
export function computerActions(
  targets: readonly RemoteResourceTarget[],
  idOf: (deviceId: string) => string,
): PullDownMenuAction[] {
  // Each title is worked out against the names of all targets, so what an entry is called depends
  // on the list it appears in.
  const names = targets.map(({ deviceId, deviceName }) => ({ deviceId, name: deviceName }))
  return targets.map(({ deviceId, deviceName, offline }) => ({
    ...{ id: idOf(deviceId), title: deviceDisplayName(deviceId, deviceName, names) },
    ...(offline && { disabled: true }),
  }))
}
