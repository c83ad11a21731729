/*
 * Draws the companions as a row of tiles that scrolls sideways, from which one can be picked to
 * receive a share. The strip hands its two callbacks on to the tiles unchanged. A tile finds the
 * conversation of its row and passes both to `onChoose`, so the caller need not look the session
 * up again.
 */
import { ScrollView } from 'react-native'
import { RemoteCompanionAvatar } from '@/chat/teammates/remote-companion-avatar'
import { useTranslation } from '@/i18n/use-translation'
import { conversationSessionId, type RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'

interface StripProps {
  rows: readonly RemoteCollectionRow[]
  /**
   * Affects the avatar's online mark alone: a companion out of reach can still be chosen.
   */
  isWithinReach: (deviceId: string) => boolean
  onChoose: (row: RemoteCollectionRow, sessionId: string) => void
}

/**
 * Taps are let through while the keyboard is open, so that choosing after a search takes one tap
 * and not two.
 */
export function CompanionStrip({ rows, ...tile }: StripProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <ScrollView
      horizontal
      keyboardShouldPersistTaps="handled"
      showsHorizontalScrollIndicator={false}
      contentContainerStyle={styles.strip}
    >
      {rows.map((row) => (
        <CompanionTile key={row.key} row={row} {...tile} />
      ))}
    </ScrollView>
  )
}

/** One without a conversation has no composer to share into. */
function CompanionTile({ row, isWithinReach, onChoose }: Omit<StripProps, 'rows'> & { row: RemoteCollectionRow }) {
  const { t, language } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { host, item } = row
  // Decides whether the tile can be pressed. The press handler tests it again, which also narrows
  // the type to a string for `onChoose`.
  const sessionId = conversationSessionId(row)
  const name = resolveRemoteText(item.display.title, language)
  // Stands in two places: as the hint for screen readers and, in the second line of the tile,
  // instead of the device name. Undefined lets the device name through.
  const unavailable = sessionId ? undefined : t('composer.incomingShare.unavailable')
  return (
    <Touchable
      accessibilityLabel={`${name}, ${host.deviceName}`}
      accessibilityHint={unavailable}
      disabled={!sessionId}
      onPress={() => sessionId && onChoose(row, sessionId)}
      style={styles.tile}
      testID={`incomingShare.companion.${item.ref.id}`}
    >
      <RemoteCompanionAvatar
        framed
        avatar={item.display.avatar}
        deviceId={host.deviceId}
        name={name}
        online={isWithinReach(host.deviceId)}
        size={iconSize.hero}
      />
      <Text numberOfLines={1} style={styles.name}>
        {name}
      </Text>
      <Text numberOfLines={1} style={styles.place}>
        {unavailable ?? host.deviceName}
      </Text>
    </Touchable>
  )
}

/**
 * The fixed tile width together with `maxWidth` on both texts makes long names end in an ellipsis
 * instead of widening the tile.
 */
const createStyles = (colors: Palette) =>
  ({
    strip: { gap: spacing.sm, paddingVertical: spacing.sm },
    tile: { width: 96, alignItems: 'center', gap: spacing.xs, borderRadius: radius.control },
    name: {
      ...textStyles.footnote,
      maxWidth: '100%',
      textAlign: 'center',
      fontWeight: fontWeight.medium,
      color: colors.textPrimary,
    },
    place: { ...textStyles.caption, maxWidth: '100%', textAlign: 'center', color: colors.textSecondary },
  }) as const
