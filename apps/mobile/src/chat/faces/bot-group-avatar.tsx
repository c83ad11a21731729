/*
 * Draws the faces of group members, singly or as a pair that stands for the whole group. The pair
 * is made of two single avatars, which leave the drawing to the shared companion avatar. Its
 * measures follow from its variant, while a single avatar takes the size its caller gives.
 */
import { StyleSheet, View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { radius } from '@/theme/tokens'
import { botGroupMemberAvatar } from '../records/member-avatar'
import { CompanionPresenceRing } from '../teammates/companion-presence-ring'
import { RemoteCompanionAvatar } from '../teammates/remote-companion-avatar'
import type { BotGroupIdentity } from './group-identities'

export const BOT_GROUP_MESSAGE_AVATAR_SIZE = 28
export const BOT_GROUP_STEP_AVATAR_SIZE = 24
export const BOT_GROUP_INLINE_AVATAR_SIZE = 18
export const BOT_GROUP_ROW_AVATAR_SIZE = 36
export const BOT_GROUP_MENTION_AVATAR_SIZE = 44

interface AvatarProps {
  identity: Pick<BotGroupIdentity, 'name'> & Partial<BotGroupIdentity>
  size: number
  /** The computer that keeps the picture; empty when none does. */
  deviceId?: string
  online?: boolean
}

/** One member of a group. */
export function BotGroupAvatar({ identity, size, deviceId = '', online = true }: AvatarProps) {
  const { name, avatar = '', avatarUrl, avatarColor = '' } = identity
  return (
    <RemoteCompanionAvatar
      framed
      avatar={{ ...botGroupMemberAvatar({ name, avatar, avatarColor }) }}
      {...{ imageUrl: avatarUrl, deviceId, name, online, size }}
    />
  )
}

const VARIANTS = { header: 32, strip: 36, row: 44 }

interface DuoProps {
  members: readonly BotGroupIdentity[]
  deviceId?: string
  online?: boolean
  variant: keyof typeof VARIANTS
  /** Somebody in it is at work. */
  working?: boolean
}

/** The first two of a group, one behind the other. */
export function BotGroupDuoAvatar({ members, deviceId, online, variant, working = false }: DuoProps) {
  const styles = useThemedStyles(createStyles)
  const box = VARIANTS[variant]
  // Members after the second are not drawn. An empty group leaves `front` undefined too and gets
  // one face with an empty name.
  const [front, back] = members
  // Two faces take 62 percent each and overlap: a row of 44 gives 27 per face, 10 more together
  // than the box is wide. A lone face fills all 44.
  const face = Math.round(box * (back ? 0.62 : 1))
  return (
    <View aria-hidden style={{ width: box, height: box }}>
      {back ? (
        <View style={styles.back}>
          <BotGroupAvatar identity={back} size={face} deviceId={deviceId} online={online} />
        </View>
      ) : null}
      <View style={back ? styles.front : null}>
        <BotGroupAvatar identity={front ?? { name: '' }} size={face} deviceId={deviceId} online={online} />
      </View>
      <CompanionPresenceRing active={working} gap={1} />
    </View>
  )
}

/**
 * The front face is drawn later and so covers the other. Its border in the surface colour parts
 * the two, and the offset of -2 makes up for the border's width.
 */
const createStyles = (colors: Palette) =>
  StyleSheet.create({
    back: { position: 'absolute', top: 0, right: 0 },
    front: {
      position: 'absolute',
      bottom: -2,
      left: -2,
      borderWidth: 2,
      borderColor: colors.surface,
      borderRadius: radius.pill,
    },
  })
