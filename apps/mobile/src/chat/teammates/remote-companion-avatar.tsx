import { Image } from 'expo-image'
import { Flame, Leaf, type LucideIcon, Wind } from 'lucide-react-native'
import { type ReactNode, useEffect, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { readText, type UnknownRecord } from '@/lib/read-record'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconStroke, radius, textStyles } from '@/theme/tokens'
import { DeviceImage } from '@/ui/pictures/device-image'
import { Text } from '@/ui/text/text'
import { useComputerMedia } from './use-computer-media'

interface AvatarProps {
  /** As its computer describes it. */
  avatar?: UnknownRecord
  /** A picture on the web, which needs no computer. */
  imageUrl?: string | null
  /** The computer that keeps the picture. */
  deviceId?: string
  name: string
  online?: boolean
  size?: number
  /** A sign or letter stands in a circle instead of in the text. */
  framed?: boolean
}

/** The app's own pictures, by the last part of their address. */
const PRESETS: Record<string, LucideIcon> = { zephyn: Wind, amber: Flame, fern: Leaf }
/**
 * The whole address must match. One that ends in preset/fern gives Leaf; an unknown last part or
 * another form gives undefined, and the choice goes on.
 */
const presetOf = (value: string): LucideIcon | undefined =>
  PRESETS[/^zephyn:\/\/avatar\/preset\/(\w+)$/.exec(value)?.[1] ?? '']

/** A companion's or person's picture; while there is none, their sign or first letter. */
export function RemoteCompanionAvatar(props: AvatarProps) {
  const { avatar, imageUrl, deviceId = '', size = 40 } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const value = readText(avatar?.value) ?? ''
  // A web picture outranks a preset, so the preset isn't looked up when imageUrl is given.
  const Preset = imageUrl ? undefined : presetOf(value)
  // The icon fills 56% of the circle: 22.4 at the default size of 40.
  if (Preset)
    return (
      <View aria-hidden style={[styles.chip, { width: size, height: size }]}>
        <Preset size={size * 0.56} strokeWidth={iconStroke.thin} color={colors.textPrimary} />
      </View>
    )
  const glyph = <Glyph {...props} size={size} />
  // The key mounts a new component for a new address; otherwise isBroken would stay true from the
  // old one and hide a good picture.
  if (imageUrl) return <WebPicture key={imageUrl} url={imageUrl} size={size} otherwise={glyph} />
  if (avatar?.kind !== 'media' || !deviceId) return glyph
  // Keyed by computer and address together, so a picture found for one companion doesn't linger
  // while another's is fetched.
  return (
    <ComputerPicture
      key={`${deviceId}\n${value}`}
      {...{ deviceId, size }}
      url={value}
      online={props.online}
      otherwise={glyph}
    />
  )
}

function WebPicture({ url, size, otherwise }: { url: string; size: number; otherwise: ReactNode }) {
  // Set by a failed load and not taken back; a new address starts afresh.
  const [isBroken, setBroken] = useState(false)
  if (isBroken) return otherwise
  return (
    <Image
      aria-hidden
      source={{ uri: url }}
      onError={() => setBroken(true)}
      style={{ width: size, height: size, borderRadius: radius.pill }}
    />
  )
}

interface ComputerPictureProps {
  deviceId: string
  url: string
  online?: boolean
  size: number
  otherwise: ReactNode
}

/** Fetched once; later it is there also while its computer is away. */
function ComputerPicture({ deviceId, url, online = false, size, otherwise }: ComputerPictureProps) {
  const resolve = useComputerMedia(deviceId)
  const [uri, setUri] = useState<string | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: once its computer is back it may be had
  useEffect(() => {
    // Aborted on unmount and before each new run. show also checks the signal, so an answer that
    // still arrives doesn't replace a newer picture.
    const request = new AbortController()
    const show = (found: { url: string }) => request.signal.aborted || setUri(found.url)
    // A local copy may be shown before the answer is in. The answer itself counts only if it can
    // be previewed, and a failure leaves on screen whatever was there. A change of online runs
    // this again, which is how a picture missed while the computer was away gets another try.
    resolve({ kind: 'image', url, thumbnail: true }, { signal: request.signal }, { onLocalCopy: show }).then(
      (found) => found.previewable && show(found),
      () => undefined,
    )
    return () => request.abort()
  }, [resolve, url, online])
  // Also reached after a picture failed to draw, as onError sets uri back to null.
  if (!uri) return otherwise
  return (
    <DeviceImage
      aria-hidden
      uri={uri}
      onError={() => setUri(null)}
      style={{ width: size, height: size, borderRadius: radius.pill }}
    />
  )
}

function Glyph({ avatar, name, size = 40, framed = false }: AvatarProps) {
  const styles = useThemedStyles(createStyles)
  const emoji = avatar?.kind === 'emoji' ? readText(avatar.value) : null
  // Destructuring a string takes its first code point, so a character made of two units isn't
  // split. " ada" gives "a", shown as "A"; a blank name gives "?".
  const [first = '?'] = name.trim()
  // An emoji comes first, then the fallback text, then the letter.
  const sign = emoji || readText(avatar?.fallbackText) || first.toUpperCase()
  if (!framed) return <Text style={styles.plain}>{sign}</Text>
  // Type follows the circle: size 20 gives a font of 10 and a line height of 14. Font scaling is
  // off in the circle because its size is fixed and would cut larger text.
  const face = { fontSize: Math.round(size / 2), lineHeight: Math.round(size * 0.7) }
  const tint = readText(avatar?.color)
  return (
    <View aria-hidden style={[styles.chip, { width: size, height: size }, tint ? { backgroundColor: tint } : null]}>
      <Text allowFontScaling={false} style={[styles.sign, face]}>
        {sign}
      </Text>
    </View>
  )
}

/**
 * Hidden overflow keeps content within the round edge. A tint given by the avatar replaces the
 * chip's background, as it comes later in the style list.
 */
const createStyles = (colors: Palette) =>
  ({
    chip: {
      alignItems: 'center',
      justifyContent: 'center',
      overflow: 'hidden',
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceChip,
    },
    sign: { fontWeight: fontWeight.semibold, color: colors.textPrimary },
    plain: { ...textStyles.body, color: colors.textPrimary },
  }) as const
