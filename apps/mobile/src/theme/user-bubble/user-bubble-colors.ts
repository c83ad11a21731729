/** The tints that a user can give to their own bubbles, by hue. */
export const USER_BUBBLE_PRESETS = ['default', 'peach', 'yellow', 'sage', 'blue', 'lavender', 'red'] as const
export type UserBubblePreset = (typeof USER_BUBBLE_PRESETS)[number]
/** A preset, or a colour as "#" and six lower-case hex digits. */
export type UserBubblePreference = UserBubblePreset | `#${string}`

/**
 * Degrees on the colour wheel. "default" is excluded because it has no seed colour.
 */
const HUES: Record<Exclude<UserBubblePreset, 'default'>, number> = {
  ...{ peach: 28, yellow: 58, sage: 135 },
  ...{ blue: 210, lavender: 275, red: 352 },
}

export interface UserBubbleColors {
  background: string
  foreground: string
  border: string
}
type Mode = 'light' | 'dark'
type Rgb = readonly [red: number, green: number, blue: number]

/**
 * Upper limits for how much of the seed is mixed in; resolveUserBubbleColors may go lower to keep
 * text readable.
 */
const TINTS = { light: { preset: 0.16, custom: 0.3 }, dark: { preset: 0.13, custom: 0.18 } }
const FOREGROUND = { light: '#262626', dark: '#e8e8e8' }
const TEXT_CONTRAST = 7
const FURTHER_CONTRAST = 4.5

const hexOf = (channels: readonly number[]) =>
  `#${channels.map((channel) => Math.round(channel).toString(16).padStart(2, '0')).join('')}`
/**
 * Expects "#" and six digits: #cc8f59 gives 204, 143, 89.
 */
const channelsOf = (color: string): Rgb => {
  const value = Number.parseInt(color.slice(1), 16)
  return [(value >> 16) & 255, (value >> 8) & 255, value & 255]
}
const isPreset = (value: unknown): value is UserBubblePreset => USER_BUBBLE_PRESETS.includes(value as UserBubblePreset)

/**
 * Takes any value, so stored text and callers' input can both pass through it. Colours are lowered
 * to one spelling, and whatever is neither preset nor full hex becomes "default".
 */
export function parseUserBubblePreference(value: unknown): UserBubblePreference {
  if (isPreset(value)) return value
  return typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value) ? (value.toLowerCase() as `#${string}`) : 'default'
}

/**
 * Channels run from 0.35 to 0.8 of 255. Hue 28 lies in sector 0 with x = 0.467, so the weights 1,
 * 0.467, 0 give 204, 143, 89, which is #cc8f59. The double remainder brings negative hues into
 * range: -30 becomes 330.
 */
export function bubbleHueColor(hue: number): string {
  const sector = (((hue % 360) + 360) % 360) / 60
  const x = 1 - Math.abs((sector % 2) - 1)
  const weights = [
    [1, x, 0],
    [x, 1, 0],
    [0, 1, x],
    [0, x, 1],
    [x, 0, 1],
    [1, 0, x],
  ][Math.floor(sector)] as number[]
  return hexOf(weights.map((weight) => (0.35 + 0.45 * weight) * 255))
}

export function userBubbleSeed(preference: UserBubblePreference): string | null {
  if (preference === 'default') return null
  return isPreset(preference) ? bubbleHueColor(HUES[preference]) : preference
}

/**
 * Relative luminance from 0 to 1: each sRGB channel is made linear before the weighted sum.
 */
function luminance(color: string): number {
  const [red, green, blue] = channelsOf(color).map((channel) => {
    const share = channel / 255
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
  }) as [number, number, number]
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

/** The contrast ratio of WCAG 2. */
export function contrastRatio(a: string, b: string): number {
  // Sorting makes the order of the arguments irrelevant, so the result is at least 1.
  const [darker, lighter] = [luminance(a), luminance(b)].sort((first, second) => first - second) as [number, number]
  return (lighter + 0.05) / (darker + 0.05)
}

/** The strongest tint, up to the preference's own, on which all these colours can still be read. */
export function resolveUserBubbleColors(
  preference: UserBubblePreference,
  mode: Mode,
  furtherColours: readonly string[] = [],
): UserBubbleColors | null {
  const seed = userBubbleSeed(preference)
  if (!seed) return null
  const foreground = FOREGROUND[mode]
  // Mixes the seed into white for light, or adds it to a grey of 27 for dark. Pure red at 0.18 in
  // dark gives 27 + 45.9, rounded to 73, hence #491b1b. Readability is measured on this rounded
  // colour, the same one that is returned.
  const tinted = (strength: number) =>
    hexOf(
      channelsOf(seed).map((channel) => (mode === 'dark' ? 27 + channel * strength : 255 - (255 - channel) * strength)),
    )
  const isReadable = (strength: number) => {
    const background = tinted(strength)
    if (contrastRatio(background, foreground) < TEXT_CONTRAST) return false
    return furtherColours.every((color) => contrastRatio(background, color) >= FURTHER_CONTRAST)
  }
  let strength = TINTS[mode][isPreset(preference) ? 'preset' : 'custom']
  if (!isReadable(strength)) {
    // Bisects between low, the strongest tint found readable, and strength, known to fail. This
    // relies on contrast falling as the tint grows. If no step passes, low stays 0 and the bubble
    // is plain white or #1b1b1b.
    let low = 0
    for (let step = 0; step < 16; step += 1) {
      const middle = (low + strength) / 2
      if (isReadable(middle)) low = middle
      else strength = middle
    }
    strength = low
  }
  const background = tinted(strength)
  // Needs no clamp at the present limits: light channels are at least 179 before 24 is taken off,
  // dark ones at most 73 before 22 is added.
  const border = hexOf(channelsOf(background).map((channel) => channel + (mode === 'dark' ? 22 : -24)))
  return { background, foreground, border }
}
