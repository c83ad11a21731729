import { oauthId } from 'tamber-shared/plugin-channel/records'
import { PLUGIN_PAGE_MAX_BUNDLE_BYTES, PLUGIN_PAGE_MAX_FILES } from 'tamber-shared/plugin-records/surfaces'
import { CodedError } from '@/lib/coded-error'
import { asRecord, readInteger, readList, readName, readText } from '@/lib/read-record'
import type { PluginFiles } from '../bridge/plugin-assets'

/** A plugin's settings page, as its computer hands it out. */
export interface PluginSettingsDocument {
  pageId: string
  pluginId: string
  manifestId: string
  name: string
  entry: string
  files: PluginFiles
  /** The computer wants to hear of each load of the page. */
  documentIsolation?: true
  /** The phone can help with sign-ins. */
  controllerAuthorization?: true
}
const SEGMENT = /^[a-zA-Z0-9_][a-zA-Z0-9._-]{0,63}$/
const isSafePath = (value: unknown): value is string =>
  readName(value, 256)
    ?.split('/')
    .every((segment) => SEGMENT.test(segment)) === true

/** The type without its parameters; null for what is none, and for texts that are not UTF-8. */
export function pluginSettingsMediaType(mime: unknown): string | null {
  const [, type] =
    /^([a-z]+\/[a-z0-9.+-]+)(?:;[ \t]*charset=(?:utf-8|"utf-8"))?$/i.exec(readText(mime, 128) ?? '') ?? []
  return type?.toLowerCase() ?? null
}

export function parsePluginSettingsDocument(value: unknown, instanceId: string): PluginSettingsDocument {
  const document = asRecord(value)
  const listed = readList(document?.files, readFile, PLUGIN_PAGE_MAX_FILES)
  const files = new Map(listed)
  const { pageId, pluginId, manifestId, entry } = document ?? {}
  const name = readText(document?.name, 160)
  const total = listed?.reduce((sum, [, { size }]) => sum + size, 0) ?? 0
  const isSound =
    oauthId(pageId) &&
    pluginId === instanceId &&
    oauthId(manifestId) &&
    name !== null &&
    isSafePath(entry) &&
    files.size === listed?.length &&
    pluginSettingsMediaType(files.get(entry)?.mime) === 'text/html' &&
    total <= PLUGIN_PAGE_MAX_BUNDLE_BYTES
  if (!isSound) throw new CodedError('PLUGIN_SETTINGS_UNAVAILABLE')
  return {
    ...{ pageId, pluginId: instanceId, manifestId, name, entry, files },
    ...(document?.documentIsolation === true && { documentIsolation: true }),
    ...(document?.controllerAuthorization === true && { controllerAuthorization: true }),
  }
}

function readFile(value: unknown): [string, { size: number; mime: string }] | null {
  const file = asRecord(value)
  const size = readInteger(file?.size, 0)
  const mime = readText(file?.mime)
  // As it stands there: each piece of the file comes with the same words.
  const isKnown = mime !== null && pluginSettingsMediaType(mime) !== null
  return isSafePath(file?.path) && size !== null && isKnown ? [file.path, { size, mime }] : null
}
