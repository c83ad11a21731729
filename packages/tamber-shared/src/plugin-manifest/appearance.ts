/*
 * Checks a plugin's proposed changes to the look of the app. The tests are small functions from a
 * value to true or false, and isMadeOf combines them into tests for records, nested from the whole
 * patch down to single colours and measures. Since isMadeOf wants at least one known member at
 * each level, an empty patch or an empty group inside it refuses the whole. A patch that passes is
 * returned as it came, without defaults filled in.
 */
import { matches, readNumber, readOneOf, readText, type UnknownRecord } from '../read-record.ts'
import { isLibraryPath } from './content-records.ts'
import { plainRecord } from './tool-ui.ts'

/**
 * These are the members that parsePluginAppearancePatch has tests for. A name added here alone
 * would still be refused in a patch.
 */
export const PLUGIN_APPEARANCE_FIELDS = [
  'wallpaper',
  'uiFont',
  'codeFont',
  'bodyFont',
  'theme',
  'reading',
  'contentStyle',
]
export const PLUGIN_APPEARANCE_COLORS = [
  'text',
  'secondaryText',
  'surface',
  'border',
  'userBubble',
  'userText',
  'assistantBubble',
]
/** The least and the most of each measure. */
export const PLUGIN_APPEARANCE_LIMITS = {
  uiSize: [12, 24],
  codeSize: [10, 24],
  bodySize: [12, 28],
  weight: [100, 900],
  visibility: [0, 1],
  blur: [0, 20],
  bodyLineHeight: [1.2, 2.4],
  codeLineHeight: [1.1, 2.4],
  maxWidth: [320, 1_400],
  messageGap: [0, 48],
  messagePadding: [0, 32],
  messageRadius: [0, 32],
} as const
type Measure = keyof typeof PLUGIN_APPEARANCE_LIMITS
type Fits = (value: unknown) => boolean

const isMeasure =
  (name: Measure): Fits =>
  (value) =>
    readNumber(value, ...PLUGIN_APPEARANCE_LIMITS[name]) !== null

/** A picture, font or film that the plugin brings along or that the user has. */
export function isPluginAppearanceResource(value: unknown): boolean {
  const text = readText(value, 1_024)
  if (text === null) return false
  if (/^asset:[a-zA-Z0-9_-]{1,64}$/.test(text) || /^zephyn-media:\/\/blobs\/[0-9a-f]{64}\.[a-z0-9]+$/.test(text))
    return true
  // The rest after the prefix must be a plain relative path: "library:fonts/a.woff2" passes,
  // "library:../a.woff2" does not.
  return text.startsWith('library:') && isLibraryPath(text.slice('library:'.length))
}

/** At least one of the members, none besides, and each as it should be. */
function isMadeOf(value: unknown, members: Record<string, Fits>): UnknownRecord | null {
  // A value that is no plain record is treated as having no entries and fails like an empty one.
  // The own-property test below keeps names such as "toString" from reaching inherited functions.
  const record = plainRecord(value)
  const entries = Object.entries(record ?? {})
  const isSound =
    entries.length > 0 && entries.every(([name, entry]) => Object.hasOwn(members, name) && members[name]?.(entry))
  return isSound ? record : null
}
const each = (names: readonly string[], fits: Fits) => Object.fromEntries(names.map((name) => [name, fits]))

const isFont =
  (size: Measure): Fits =>
  (value) => {
    const font = isMadeOf(value, {
      // The pattern leaves out characters like semicolons, braces and parentheses, while commas
      // and quotes allow a list of families. An empty family also matches.
      family: (family) => matches(/^[\p{L}\p{N} _.,'"-]*$/u, family) && family.length <= 256,
      size: isMeasure(size),
      resource: isPluginAppearanceResource,
      // Weights must be whole: 450 passes, 450.5 does not.
      weight: (weight) => Number.isInteger(weight) && isMeasure('weight')(weight),
      style: (style) => readOneOf(style, ['normal', 'italic']) !== null,
    })
    // A font is named by family or brought as a resource, not both. Neither is needed: a record
    // with a size alone is enough.
    return font !== null && !(font.family !== undefined && font.resource !== undefined)
  }
function isWallpaper(value: unknown): boolean {
  const wallpaper = isMadeOf(value, {
    ...each(['resource', 'fallbackResource'], isPluginAppearanceResource),
    ...{ visibility: isMeasure('visibility'), blur: isMeasure('blur') },
    motion: (motion) => readOneOf(motion, ['static', 'dynamic']) !== null,
  })
  // A fallback makes sense only beside a main resource. One with blur alone passes, one with
  // fallbackResource alone does not.
  return wallpaper !== null && (wallpaper.fallbackResource === undefined || wallpaper.resource !== undefined)
}
const isPalette: Fits = (value) =>
  isMadeOf(
    value,
    each(PLUGIN_APPEARANCE_COLORS, (color) => matches(/^#[0-9a-fA-F]{6}$/, color)),
  ) !== null
const measures = (names: readonly Measure[]): Fits => {
  const members = Object.fromEntries(names.map((name) => [name, isMeasure(name)]))
  return (value) => isMadeOf(value, members) !== null
}

/** What a plugin would change in the look of the app; the patch itself, or null. */
export const parsePluginAppearancePatch = (patch: unknown): UnknownRecord | null =>
  isMadeOf(patch, {
    ...{ uiFont: isFont('uiSize'), codeFont: isFont('codeSize'), bodyFont: isFont('bodySize'), wallpaper: isWallpaper },
    // A theme may cover just light or just dark, but a palette that is given needs at least one
    // colour.
    theme: (theme) => isMadeOf(theme, each(['light', 'dark'], isPalette)) !== null,
    reading: measures(['bodyLineHeight', 'codeLineHeight', 'maxWidth']),
    contentStyle: measures(['messageGap', 'messagePadding', 'messageRadius']),
  })
