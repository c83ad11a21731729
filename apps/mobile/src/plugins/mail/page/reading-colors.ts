/**
 * Adapts one computed CSS colour to a dark ground, with the palette supplying what replaces greys.
 * Text that is bright enough and backgrounds that are dark enough pass through unchanged, as does
 * whatever can't be read as `rgb()` or is fully transparent.
 */
export interface ReadingPalette {
  surface: string
  text: string
}

const GREY = 16 / 255

/** A colour of a mail as it reads on a dark ground: its hue stays, its brightness gives way. */
export function mailReadingColor(color: string, role: 'text' | 'background', palette: ReadingPalette): string {
  const parts = /^rgba?\((.+)\)$/
    .exec(color)?.[1]
    ?.split(/[\s,/]+/)
    .map(Number)
  if (!parts || parts.length < 3 || parts.some(Number.isNaN) || parts[3] === 0) return color
  const [r = 0, g = 0, b = 0] = parts.map((part) => part / 255)
  const max = Math.max(r, g, b)
  const min = Math.min(r, g, b)
  const delta = max - min
  const brightness = 0.2126 * r + 0.7152 * g + 0.0722 * b
  const isGrey = delta <= GREY
  if (role === 'text') {
    if (brightness >= 0.72) return color
    return isGrey ? palette.text : `color-mix(in srgb, ${palette.text} 80%, ${color})`
  }
  if (brightness <= 0.25) return color
  // Greys leave here, so `delta` is above zero and the divisions below are sound.
  if (isGrey) return palette.surface
  const lightness = (max + min) / 2
  const saturation = Math.min(0.8, delta / (1 - Math.abs(2 * lightness - 1)))
  // Lightness is capped at 0.28 and saturation at 0.8. For rgb(255, 200, 0) chroma is 0.56 × 0.8 =
  // 0.448, sextant 0.78 and second 0.351; adding 0.056 to each channel gives 129, 104, 14.
  const darker = Math.min(lightness, 0.28)
  const chroma = (1 - Math.abs(2 * darker - 1)) * saturation
  const sextant = max === r ? ((g - b) / delta + 6) % 6 : max === g ? (b - r) / delta + 2 : (r - g) / delta + 4
  const second = chroma * (1 - Math.abs((sextant % 2) - 1))
  const channels = [
    [chroma, second, 0],
    [second, chroma, 0],
    [0, chroma, second],
    [0, second, chroma],
    [second, 0, chroma],
    [chroma, 0, second],
  ][Math.floor(sextant)] ?? [0, 0, 0]
  const shown = channels.map((channel) => Math.round((channel + darker - chroma / 2) * 255))
  return `rgba(${[...shown, parts[3] ?? 1].join(', ')})`
}
