import { isRecord } from '../is-record.ts'
import { isPluginChannelName } from '../plugin-channel/settings.ts'
import { matches, readList, readOneOf } from '../read-record.ts'

/** The computer's plugins, as a collection of remote resources. */
export const PLUGIN_COLLECTION = 'plugins'
export const PLUGIN_KIND = 'plugin'
/** Says of a phone that it can show a plugin's pages. */
export const PLUGIN_PAGE_PRIMITIVE = 'plugin-page'
export const PLUGIN_PAGE_MAX_BUNDLE_BYTES = 67_108_864
export const PLUGIN_PAGE_MAX_FILES = 10_000
export const PLUGIN_PAGE_MAX_MESSAGE_BYTES = 49_152
/** Of each piece in which a page's file comes from its computer. */
export const PLUGIN_ASSET_PIECE_BYTES = 49_152

const SURFACES = ['panel', 'mainView', 'settings'] as const
export type PluginPageSurface = (typeof SURFACES)[number]
export const isPluginPageSurface = (value: unknown): value is PluginPageSurface => readOneOf(value, SURFACES) !== null

/** What a plugin shows on phones: its pages, and the channels on which it speaks to them. */
export interface PluginMobileDeclaration {
  channels: string[]
  panel?: string
  mainView?: string
  settings?: string
}
const PAGE = /^(?:[A-Za-z0-9_][A-Za-z0-9_.-]*\/)*[A-Za-z0-9_][A-Za-z0-9_.-]*\.html$/

export function parsePluginMobileDeclaration(value: unknown): PluginMobileDeclaration | null {
  if (!isRecord(value) || Array.isArray(value)) return null
  const channels = readList(value.channels, (name) => (isPluginChannelName(name) ? name : null), 16)
  const pages = SURFACES.filter((surface) => Object.hasOwn(value, surface))
  if (!channels || !pages.every((surface) => matches(PAGE, value[surface]))) return null
  return { channels: [...new Set(channels)], ...Object.fromEntries(pages.map((surface) => [surface, value[surface]])) }
}
