/*
 * Draws one resource as a pressable row with avatar, name, unread dot, time, a line of text and a
 * status. Texts that come from the computer are resolved in the current language, while the row's
 * own come from the translations. Whether the computer is online decides both if the row can be
 * pressed and which status it shows.
 */
import { memo } from 'react'
import { View } from 'react-native'
import { RemoteCompanionAvatar } from '@/chat/teammates/remote-companion-avatar'
import { useTranslation } from '@/i18n/use-translation'
import { joinParts } from '@/labels/presentation-text'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'

interface RowProps {
  row: RemoteCollectionRow
  isOnline: boolean
  isUnread: boolean
  /**
   * Set when the list covers more than one computer, where the name is needed to tell rows apart.
   */
  showsHost: boolean
  /**
   * Receives the row, so the list can hand the same function to all its rows.
   */
  onPress: (row: RemoteCollectionRow) => void
}

/** Something that a computer lists. It can be opened while that computer is there. */
export const RemoteResourceRow = memo(function RemoteResourceRow({
  row,
  isOnline,
  isUnread,
  showsHost,
  onPress,
}: RowProps) {
  const { t, language } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { display, ref } = row.item
  const name = resolveRemoteText(display.title, language)
  // The subtitle steps in only when the preview is null or undefined. If the resolved text is
  // empty, the second line is left out altogether.
  const line = resolveRemoteText(display.preview ?? display.subtitle, language)
  // While the computer is offline, its last reported status may no longer hold, so the offline
  // text replaces it.
  const status = isOnline ? resolveRemoteText(display.status?.label, language) : t('devices.resources.hostOffline')
  // Empty parts are filtered out of the spoken label so that no stray commas remain. The empty
  // flexible view between the name and the time takes up the spare width and pushes the time to
  // the right edge.
  return (
    <Touchable
      accessibilityLabel={[name, line, status].filter(Boolean).join(', ')}
      disabled={!isOnline}
      onPress={() => onPress(row)}
      style={styles.row}
      testID={`remoteResources.item.${ref.id}`}
    >
      <RemoteCompanionAvatar avatar={display.avatar} deviceId={row.host.deviceId} name={name} />
      <View style={styles.texts}>
        <View style={styles.first}>
          <Text numberOfLines={1} style={styles.name}>
            {name}
          </Text>
          {isUnread ? <View accessibilityLabel={t('devices.companions.unread')} style={styles.dot} /> : null}
          <View style={{ flex: 1 }} />
          <Text style={styles.meta}>{momentOf(display.timestamp, language)}</Text>
        </View>
        {line ? (
          <Text numberOfLines={1} style={styles.line}>
            {line}
          </Text>
        ) : null}
        <Text style={styles.meta}>{joinParts([status, showsHost && row.host.deviceName])}</Text>
      </View>
      <Chevron direction="right" />
    </Touchable>
  )
})

/**
 * Formats a time in milliseconds for the row. Zero and a missing value both become NaN, so a zero
 * isn't shown as a date in 1970.
 */
function momentOf(timestamp: number | undefined, language: string): string {
  const date = new Date(timestamp || Number.NaN)
  // Also catches numbers beyond the range of Date, such as 9e15, which would otherwise print as
  // "Invalid Date".
  if (Number.isNaN(date.getTime())) return ''
  // The year isn't part of the format, so times a year apart look the same.
  const format = { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const
  return date.toLocaleString(language, format)
}

/**
 * In the first line only the name may shrink, so a long one is cut short while the dot and the
 * time keep their size.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { minHeight: 72, flexDirection: 'row', alignItems: 'center', gap: spacing.md, paddingVertical: spacing.sm },
    texts: { flex: 1, minWidth: 0 },
    first: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    name: { ...textStyles.subtitle, flexShrink: 1, fontWeight: fontWeight.medium, color: colors.textPrimary },
    dot: { width: 8, height: 8, borderRadius: radius.pill, backgroundColor: colors.statusAwaiting },
    line: { ...textStyles.bodySmall, color: colors.textSecondary },
    meta: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
