/*
 * Draws the round picture for a group invitation in a square 88 units wide. With members at hand
 * it shows the first five as overlapping faces, and the group's own picture is ignored. Without
 * members it shows that picture, or an icon on a chip when there is none or it fails to load. The
 * places come from faceTiles, whose list runs parallel to the members, so tile and face are
 * matched by index.
 */
import { Image } from 'expo-image'
import { Users } from 'lucide-react-native'
import { useState } from 'react'
import { StyleSheet, View } from 'react-native'
import type { ChatInvitePreview } from 'tamber-shared/chat-records'
import { withKeys } from '@/lib/with-keys'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconStroke, radius } from '@/theme/tokens'
import { BotGroupAvatar } from '../faces/bot-group-avatar'
import { chatMemberAvatar } from '../views/member-avatar'

type Face = NonNullable<ChatInvitePreview['memberAvatars']>[number]

const BOX = 88
const RING = 2
const PAIR = { front: 64, back: 60 }

/** Where the faces of a group stand, the first one on top. */
export function faceTiles(count: number): { size: number; x: number; y: number }[] {
  if (count === 1) return [{ size: BOX, x: 0, y: 0 }]
  if (count === 2)
    return [
      { size: PAIR.front, x: BOX - PAIR.front, y: BOX - PAIR.front },
      { size: PAIR.back, x: 0, y: 0 },
    ]
  // Three faces are 52.8 wide, four 48.4 and five 44, so they shrink as the circle fills.
  const size = BOX * ({ 3: 0.6, 4: 0.55 }[count] ?? 0.5)
  const reach = (BOX - size) / 2
  const places = Array.from({ length: count }, (_, at) => {
    // Starts at the upper left and goes round clockwise, since y grows downwards on the screen.
    const angle = (-3 * Math.PI) / 4 + (2 * Math.PI * at) / count
    return { x: reach * Math.cos(angle), y: reach * Math.sin(angle) }
  })
  const middle = (values: readonly number[]) => (Math.min(...values) + Math.max(...values)) / 2
  // An odd count doesn't lie evenly around the circle's centre. With three, x runs from about
  // -12.4 to 17, so everything moves left by 2.3 to leave the same margin on both sides.
  const centre = { x: middle(places.map(({ x }) => x)), y: middle(places.map(({ y }) => y)) }
  return places.map(({ x, y }) => ({ size, x: x - centre.x + reach, y: y - centre.y + reach })).reverse()
}

/** The picture of a group that the user is asked into. */
export function ChatInviteAvatar({ avatar, members }: { avatar: string | null; members: readonly Face[] }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const [isBroken, setBroken] = useState(false)
  const shown = members.slice(0, 5)
  const { avatarUrl } = chatMemberAvatar(avatar)
  if (shown.length === 0)
    return avatarUrl && !isBroken ? (
      <Image aria-hidden onError={() => setBroken(true)} source={{ uri: avatarUrl }} style={styles.picture} />
    ) : (
      <View aria-hidden style={[styles.picture, styles.chip]}>
        <Users size={40} strokeWidth={iconStroke.thin} color={colors.textSecondary} />
      </View>
    )
  const tiles = faceTiles(shown.length)
  return (
    <View aria-hidden style={{ width: BOX, height: BOX }}>
      {withKeys(shown, ({ initial }) => initial)
        .map(({ key, item }, at) => {
          const { size, x, y } = tiles[at] as (typeof tiles)[number]
          // The ring is a border outside the face, so the face gives up 4 units to keep the tile's
          // size. Of two faces only the front one needs it.
          const hasRing = shown.length > 2 || (shown.length === 2 && at === 0)
          const face = chatMemberAvatar(item.avatar)
          const identity = {
            name: item.initial,
            avatar: face.avatar,
            ...(face.avatarUrl && { avatarUrl: face.avatarUrl }),
          }
          return (
            <View key={key} style={[{ position: 'absolute', left: x, top: y }, hasRing && styles.ring]}>
              <BotGroupAvatar identity={identity} size={size - (hasRing ? 2 * RING : 0)} />
            </View>
          )
        })
        .reverse()}
    </View>
  )
}

const createStyles = (colors: Palette) =>
  StyleSheet.create({
    picture: { width: BOX, height: BOX, borderRadius: radius.pill },
    chip: { alignItems: 'center', justifyContent: 'center', backgroundColor: colors.surfaceChip },
    ring: { borderWidth: RING, borderColor: colors.sheetSurface, borderRadius: radius.pill },
  })
