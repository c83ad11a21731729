/*
 * Shows that an input is queued and opens a native menu with the actions now possible for it. The
 * same filtered list decides the entries, whether the menu can be opened, whether the chevron is
 * drawn and which choices are accepted. A chosen id is turned into a call on the queue actions
 * with the input's clientId.
 */
import { ChevronDown, ListEnd } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { NativePullDownMenu } from '@/ui/menus/pull-down-menu'
import { Text } from '@/ui/text/text'
import type { PendingSendItem } from '../../outbox/pending/pending-send-item'
import type { PendingSendActions } from '../../outbox/pending/use-pending-send-actions'
import type { QueueRowAction } from '../../outbox/queue/queue-presentation'

/**
 * The order here is the order in the menu. The second value is the translation key, which differs
 * from the id only for remove.
 */
const ENTRIES: readonly [id: QueueRowAction, key: string][] = [
  ['steer', 'steer'],
  ['edit', 'edit'],
  ['moveUp', 'moveUp'],
  ['moveDown', 'moveDown'],
  ['remove', 'cancelSend'],
]

/** The state of an input that waits at the computer, and what can be done about it. */
export function QueuedSendMenu({ item, actions }: { item: PendingSendItem; actions: PendingSendActions }) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const { clientId } = item
  // An action must be present with disabled exactly false; one that is missing from item.actions
  // is left out. While actions.busy is set, nothing is offered.
  const offered = ENTRIES.filter(([id]) => !actions.busy && item.actions?.[id]?.disabled === false)
  const choose = (id: string) => {
    // The menu hands back a plain string, so it is checked against the present offer before the
    // cast. An edit that has meanwhile been disabled does nothing.
    if (item.phase !== 'queued' || !offered.some(([known]) => known === id)) return
    switch (id as QueueRowAction) {
      case 'steer':
        return actions.onSteer(clientId)
      case 'edit':
        return actions.onBeginEdit(clientId)
      case 'moveUp':
        return actions.onMove(clientId, 'up')
      case 'moveDown':
        return actions.onMove(clientId, 'down')
      case 'remove':
        return actions.onRemove(clientId)
    }
  }
  const color = colors.textTertiary
  return (
    <NativePullDownMenu
      disabled={offered.length === 0}
      accessibilityLabel={t('message.queue.queued')}
      actions={offered.map(([id, key]) => ({
        id,
        title: t(`message.queue.${key}`),
        ...(id === 'remove' && { destructive: true }),
      }))}
      onAction={choose}
      testID={`pendingSend.queueMenu.${clientId}`}
    >
      <View
        accessibilityHint={item.hint ?? undefined}
        style={{ flexDirection: 'row', alignItems: 'center', gap: spacing.xs }}
        testID={`pendingSend.queueStatus.${clientId}`}
      >
        <ListEnd size={iconSize.sm} strokeWidth={iconStroke.regular} color={color} />
        <Text style={{ ...textStyles.caption, color }}>{t('message.queue.queued')}</Text>
        {offered.length > 0 ? <ChevronDown size={iconSize.sm} strokeWidth={iconStroke.regular} color={color} /> : null}
      </View>
    </NativePullDownMenu>
  )
}
