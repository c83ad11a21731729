/*
 * Draws one computer as a row that opens on a press and carries one action on each side for
 * swiping. The parent passes in the handlers, the name to show and a registry shared among rows. A
 * swipe action closes the row first and then calls its handler with the device, unless the list is
 * busy.
 */
import { Monitor, Pencil, Trash2 } from 'lucide-react-native'
import { View } from 'react-native'
import type { DeviceListItem } from '@/device-link/devices/device-list-items'
import { useTranslation } from '@/i18n/use-translation'
import type { SwipeRowRegistry } from '@/sessions/store/lists/session-row-actions'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { StatusDot } from '@/ui/notices/status-dot'
import { Text } from '@/ui/text/text'
import { LinkRow } from '../rows/link-row'
import type { SwipeAction } from '../swipe/swipe-actions'
import { SwipeableRow } from '../swipe/swipeable-row'
import { deviceManagementStatusText } from './device-management-sections'

/**
 * Each handler receives the device itself, not the list row around it, so the name it sees is the
 * stored one and not the one shown.
 */
export interface DeviceRowHandlers {
  onOpen(device: DeviceListItem['device']): void
  onRename(device: DeviceListItem['device']): void
  onDelete(device: DeviceListItem['device']): void
}

interface DeviceRowProps extends DeviceRowHandlers {
  row: DeviceListItem
  name: string
  /**
   * True while the list is read or a change is saved. Swiping still works then, but its actions do
   * no more than close the row.
   */
  busy: boolean
  registry: SwipeRowRegistry
}

/**
 * Has to agree with actionsOf below, which returns exactly one action for either side. As a
 * constant outside the component it is the same object in every render.
 */
const COUNTS = { leading: 1, trailing: 1 }

/** One computer. Dragged to the right it can be renamed, to the left removed. */
export function DeviceRow({ row, name, busy, registry, onOpen, onRename, onDelete }: DeviceRowProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // canOpen does no more than colour the status dot; a press calls onOpen either way.
  const { device, canOpen } = row
  // Builds the press handler for a swipe action. Closing comes before the check on busy, so the
  // row doesn't stay open when the action is held back. The check uses the value from the render
  // in which the action was made.
  const closing = (close: () => void, run: DeviceRowHandlers['onOpen']) => () => {
    close()
    if (!busy) run(device)
  }
  const rename = (close: () => void): SwipeAction => ({
    ...{ label: t('devices.list.menu.renameDevice'), Icon: Pencil, fill: colors.swipeActionNeutral },
    ...{ color: colors.swipeActionText, onPress: closing(close, onRename) },
    testID: `deviceManagement.rename.${device.deviceId}`,
  })
  const remove = (close: () => void): SwipeAction => ({
    ...{ label: t('devices.common.delete'), Icon: Trash2, fill: colors.destructive },
    ...{ color: colors.sharedTaskConfirmForeground, onPress: closing(close, onDelete) },
    testID: `deviceManagement.delete.${device.deviceId}`,
  })
  return (
    <SwipeableRow
      rowKey={device.deviceId}
      registry={registry}
      counts={COUNTS}
      actionsOf={(side, close) => [side === 'leading' ? rename(close) : remove(close)]}
    >
      <LinkRow
        icon={Monitor}
        title={name}
        titleLines={1}
        accessibilityLabel={t('devices.management.openDevice', { name })}
        onPress={() => onOpen(device)}
        testID={`deviceManagement.open.${device.deviceId}`}
        style={styles.row}
      >
        <View style={styles.status}>
          <View style={styles.dot}>
            <StatusDot tone={canOpen ? 'ready' : 'muted'} />
          </View>
          <Text numberOfLines={2} style={styles.statusText}>
            {deviceManagementStatusText(row)}
          </Text>
        </View>
      </LinkRow>
    </SwipeableRow>
  )
}

/**
 * The status text may shrink, so a long one wraps beside the dot instead of pushing past the edge.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { paddingHorizontal: spacing.lg, paddingVertical: spacing.sm, backgroundColor: colors.surfaceElevated },
    status: { flexDirection: 'row', gap: spacing.sm },
    // Beside the first line; what to do about a computer that can't be opened often needs two.
    dot: { height: textStyles.footnote.lineHeight, justifyContent: 'center' },
    statusText: { ...textStyles.footnote, flexShrink: 1, color: colors.textSecondary },
  }) as const
