/*
 * Defines the app's colours once, as pairs of a light and a dark value, and derives a complete
 * palette for each mode from them. The two tables are the only place where names and values are
 * written; the types come from their keys, and pick takes one side of each pair. The sign-in
 * colours form a table of their own and end up under login. All palettes are built once on import,
 * so they keep the same identity while the app runs.
 */
import { QUENMAR_BRAND } from './brand'

export type ThemeMode = 'light' | 'dark'

/** Every colour as [light, dark]. */
const COLORS = {
  // Surfaces
  surface: ['#FFFFFF', '#202020'],
  surfaceElevated: ['#FFFFFF', '#292929'],
  surfaceTranslucent: ['rgba(255,255,255,0.94)', 'rgba(32,32,32,0.94)'],
  surfaceTranslucentSidebar: ['#F5F1F8', '#272430'],
  surfaceGlassPanel: ['#FFFFFF', '#292929'],
  surfaceListRow: ['#FAFAFA', '#252525'],
  surfaceListExpanded: ['#F0EEF0', '#343137'],
  surfaceChip: ['#F0EEF0', '#343137'],
  sheetSurface: ['#FFFFFF', '#292929'],
  sheetActionSurface: ['#FAFAFA', '#252525'],
  sheetActionBorder: ['#E5E3E7', '#3D3A40'],
  sheetGrabber: ['#C9C5CE', '#5A565F'],
  overlay: ['rgba(32,28,38,0.4)', 'rgba(0,0,0,0.52)'],
  /** What floats above a conversation. */
  floatingShadow: ['rgba(0,0,0,0.08)', 'rgba(0,0,0,0.36)'],
  brandSplashBackground: ['#F5F1F8', '#272430'],
  chatHeaderSurface: ['rgba(255,255,255,0.94)', 'rgba(32,32,32,0.94)'],
  chatHeaderDivider: ['#E5E3E7', '#3D3A40'],
  chatCodeSurface: ['#FAFAFA', '#252525'],
  chatCodeBorder: ['#E5E3E7', '#3D3A40'],
  // Lines
  border: ['#E5E3E7', '#3D3A40'],
  borderStrong: ['#747078', '#AAA5AE'],
  borderTranslucent: ['rgba(229,227,231,0.62)', 'rgba(61,58,64,0.62)'],
  // Text
  textPrimary: ['#262626', '#F3F1F5'],
  textSecondary: ['#747078', '#AAA5AE'],
  textTertiary: ['#747078', '#AAA5AE'],
  textPlaceholder: ['#747078', '#AAA5AE'],
  errorText: ['#B3363A', '#F2938D'],
  warningFg: ['#8F5A00', '#E5B567'],
  destructive: ['#B3363A', '#F2938D'],
  chatInlineCodeText: ['#4A4150', '#DAD4E0'],
  groupMentionText: ['#2270B2', '#78B7EE'],
  // Accent
  cta: ['#2879BE', '#78B7EE'],
  ctaText: ['#FFFFFF', '#172331'],
  inputCaret: ['#2879BE', '#78B7EE'],
  activeGlyph: ['#2879BE', '#78B7EE'],
  // Status
  statusAccent: ['#2879BE', '#78B7EE'],
  statusDone: ['#2F7D55', '#7CC79C'],
  statusReady: ['#2F7D55', '#7CC79C'],
  statusAwaiting: ['#A26400', '#E5B567'],
  statusRecording: ['#C8393D', '#EF827B'],
  statusError: ['#C8393D', '#EF827B'],
  quotaBarWarn: ['#A26400', '#E5B567'],
  quotaBarCrit: ['#C8393D', '#EF827B'],
  botUnread: ['#2879BE', '#78B7EE'],
  ownUserBubble: ['#FFFFFF', '#292929'],
  prMerged: ['#7B4FA6', '#C5A3E8'],
  permAutoAccent: ['#7B4FA6', '#C5A3E8'],
  sharedTaskConfirmBackground: ['#B3363A', '#F2938D'],
  sharedTaskConfirmForeground: ['#FFFFFF', '#3A1214'],
  // Row swipe actions
  swipeActionPin: ['#A26400', '#96600A'],
  swipeActionRead: ['#2879BE', '#2C74B3'],
  swipeActionArchive: ['#2F7D55', '#2F7D55'],
  swipeActionNeutral: ['#747078', '#6B6770'],
  swipeActionText: ['#FFFFFF', '#FFFFFF'],
  // Code
  syntaxKeyword: ['#7B4FA6', '#C5A3E8'],
  syntaxString: ['#2F7D55', '#8CCBA6'],
  syntaxNumber: ['#9A5B00', '#E5B567'],
  syntaxComment: ['#747078', '#AAA5AE'],
  syntaxFunction: ['#2270B2', '#78B7EE'],
  syntaxProperty: ['#1F7380', '#83C5D3'],
  // Task tags
  taskTagRed: ['#CB4A45', '#CB4A45'],
  taskTagOrange: ['#C76A1B', '#C76A1B'],
  taskTagYellow: ['#A98200', '#A98200'],
  taskTagGreen: ['#37895A', '#37895A'],
  taskTagTeal: ['#22857F', '#22857F'],
  taskTagBlue: ['#2E80C6', '#2E80C6'],
  taskTagIndigo: ['#6B78D0', '#6B78D0'],
  taskTagPurple: ['#9468C8', '#9468C8'],
  taskTagPink: ['#C65A92', '#C65A92'],
  taskTagCoral: ['#DC6E66', '#DC6E66'],
  taskTagGray: ['#7E7984', '#7E7984'],
  taskTagWhite: ['#FFFFFF', '#FFFFFF'],
  taskTagWhiteCheck: ['#262626', '#262626'],
} as const satisfies Record<string, readonly [light: string, dark: string]>

/** The sign-in screens, as [light, dark]. */
const LOGIN_COLORS = {
  bgBase: ['#F5F1F8', '#272430'],
  gradientTint: ['#F9F1ED', '#302725'],
  panelBg: ['#FFFFFF', '#292929'],
  panelBorder: ['#E5E3E7', '#3D3A40'],
  controlBg: ['#FAFAFA', '#252525'],
  controlBorder: ['#E5E3E7', '#3D3A40'],
  controlBorderActive: ['#2879BE', '#78B7EE'],
  controlBorderDisabled: ['#E5E3E7', '#3D3A40'],
  controlPlaceholder: ['#747078', '#AAA5AE'],
  controlText: ['#262626', '#F3F1F5'],
  titleText: ['#262626', '#F3F1F5'],
  secondaryText: ['#747078', '#AAA5AE'],
  linkText: ['#2270B2', '#78B7EE'],
  loginError: ['#B3363A', '#F2938D'],
  brandAccent: ['#2879BE', '#78B7EE'],
  brandAccentPressed: ['#21639C', '#A3CDF2'],
  primaryButtonBg: ['#2879BE', '#78B7EE'],
  primaryButtonBorder: ['#2879BE', '#78B7EE'],
  primaryButtonText: ['#FFFFFF', '#172331'],
  secondaryButtonBg: ['#F0EEF0', '#343137'],
  secondaryButtonBorder: ['#F0EEF0', '#343137'],
  secondaryButtonText: ['#262626', '#F3F1F5'],
  disabledButtonBg: ['#2879BE', '#78B7EE'],
  disabledButtonText: ['#FFFFFF', '#172331'],
  disabledButtonOverlay: ['rgba(255,255,255,0.56)', 'rgba(41,41,41,0.56)'],
  overlayButtonPressed: ['rgba(0,0,0,0.12)', 'rgba(0,0,0,0.12)'],
  overlaySecondaryPressed: ['rgba(38,38,38,0.06)', 'rgba(255,255,255,0.08)'],
  overlayControlPressed: ['rgba(38,38,38,0.06)', 'rgba(255,255,255,0.08)'],
  actionControlBg: ['#F0EEF0', '#343137'],
  appleCircleBg: ['#262626', '#000000'],
  loadingRingTrack: ['#E5E3E7', '#3D3A40'],
  consentOverlay: ['rgba(32,28,38,0.4)', 'rgba(0,0,0,0.52)'],
  consentRadioBg: ['#FFFFFF', '#292929'],
  consentRadioBorder: ['#747078', '#AAA5AE'],
  consentRadioCheck: ['#FFFFFF', '#172331'],
  consentRadioCheckedBg: ['#2879BE', '#78B7EE'],
} as const satisfies Record<string, readonly [light: string, dark: string]>

/**
 * Follows the table's keys, so a colour added to or removed from it changes this type without
 * another edit, and code that reads a removed name no longer compiles.
 */
export type LoginPalette = Record<keyof typeof LOGIN_COLORS, string>
/**
 * The general colours lie flat beside the nested login palette, so the name login must stay free
 * in COLORS: the spread in lightColors and darkColors would be overwritten by the nested object.
 * Values are plain strings here, although the table keeps them as literals, so that both modes fit
 * one type.
 */
export type Palette = Record<keyof typeof COLORS, string> & { login: LoginPalette }
export type PalettePair = Record<ThemeMode, Palette>

/**
 * Turns a table of pairs into a flat record for one mode. With 'dark', surface: ['#FFFFFF',
 * '#202020'] becomes surface: '#202020'; with 'light' it becomes '#FFFFFF'. Being generic over the
 * keys, it serves both tables and keeps their names in the result type.
 */
function pick<Key extends string>(
  colors: Record<Key, readonly [string, string]>,
  mode: ThemeMode,
): Record<Key, string> {
  // The index follows the order in the tables, light first. A pair written the other way round
  // would still compile, since both sides are strings, and would show the dark colour in light
  // mode.
  const side = mode === 'light' ? 0 : 1
  const entries = Object.entries<readonly [string, string]>(colors)
  // Object.fromEntries only promises string keys, so the cast restores the exact names. It holds
  // because each entry keeps its key and none is dropped.
  return Object.fromEntries(entries.map(([key, pair]) => [key, pair[side]])) as Record<Key, string>
}

/**
 * The two picks use the same mode; mixing them would put sign-in colours of one mode into the
 * palette of the other.
 */
export const lightColors: Palette = { ...pick(COLORS, 'light'), login: pick(LOGIN_COLORS, 'light') }
export const darkColors: Palette = { ...pick(COLORS, 'dark'), login: pick(LOGIN_COLORS, 'dark') }
/**
 * Holds the same two objects as the constants above, not copies, so a comparison by identity works
 * between them.
 */
export const palettes: PalettePair = { light: lightColors, dark: darkColors }

/** The edition's own pair; the default palettes carry its values already. */
export const quenmarPalettes: PalettePair = palettes
/**
 * Both branches give the same object as long as the edition's pair is just another name for
 * palettes; the flag makes a difference only once that pair gets values of its own. Choosing
 * through this constant keeps that decision in one place.
 */
export const activePalettes: PalettePair = QUENMAR_BRAND ? quenmarPalettes : palettes
