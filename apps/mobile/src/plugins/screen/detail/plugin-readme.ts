/*
 * Fetches a plugin's readme from its computer, checks the reply, and matches the pictures that
 * came with it to the image addresses in the text. loadPluginReadme sends the request and hands
 * the result to parsePluginReadme; pluginReadmeImageSources later works on that parsed value.
 */
import { inlineWispReadmeReferenceImages, resolveWispReadmeAssetPath } from 'tamber-shared/plugin-records/readme'
import { PLUGIN_COLLECTION, PLUGIN_KIND } from 'tamber-shared/plugin-records/surfaces'
import { REMOTE_RESOURCE_INVOKE_CHANNEL } from 'tamber-shared/remote-resource-requests'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { CodedError } from '@/lib/coded-error'
import { asRecord, readText } from '@/lib/read-record'
import { describeClient } from '@/resources/remote-resource-client'
import { parseMobileMarkdown } from '@/sessions/rich-text/markdown/markdown-document'

export const PLUGIN_README_ACTION = 'readme:get'
export interface PluginReadme {
  path: string
  markdown: string
  /** Pictures as data, by their place beside the readme. */
  images: Record<string, string>
}

/** Null for a plugin that has none. */
export function parsePluginReadme(value: unknown): PluginReadme | null {
  if (value === null) return null
  const readme = asRecord(value)
  const path = readText(readme?.path)
  const markdown = readText(readme?.markdown)
  const images = asRecord(readme?.images)
  // Path, markdown and images must all be there, even if images is empty. A list is refused
  // because pictures are looked up by name.
  if (path === null || markdown === null || !images || Array.isArray(images))
    throw new CodedError('PLUGIN_README_INVALID')
  // Entries that aren't image data URIs are left out one by one; they don't make the readme
  // invalid.
  const isPicture = (entry: [string, unknown]): entry is [string, string] =>
    readText(entry[1])?.startsWith('data:image/') === true
  // Reference images are inlined here because the search for sources below only looks at image
  // nodes that carry their own url.
  return {
    path,
    markdown: inlineWispReadmeReferenceImages(markdown),
    images: Object.fromEntries(Object.entries(images).filter(isPicture)),
  }
}

export async function loadPluginReadme(
  invoke: DeviceInvoke,
  deviceId: string,
  pluginId: string,
  locale: string,
): Promise<PluginReadme | null> {
  const request = {
    ...{ client: describeClient(locale, []), collectionId: PLUGIN_COLLECTION },
    resourceRef: { collectionId: PLUGIN_COLLECTION, kind: PLUGIN_KIND, id: pluginId },
    ...{ actionId: PLUGIN_README_ACTION, input: {} },
  }
  // Only an explicit null result means that there is no readme; a reply without a result is not
  // taken for one.
  return parsePluginReadme(asRecord(await invoke(deviceId, REMOTE_RESOURCE_INVOKE_CHANNEL, [request]))?.result)
}

/** The pictures by the addresses that the text gives them. Nothing is fetched from elsewhere. */
export function pluginReadmeImageSources({
  path,
  markdown,
  images,
}: PluginReadme): ReadonlyMap<string, { uri: string }> {
  const sources = new Map<string, { uri: string }>()
  // Walks the parsed tree depth first through every property, so images nested in links or lists
  // are found too. The map is keyed by the url as written, while the lookup uses the path resolved
  // against the readme. An image without a delivered picture gets no entry.
  const visit = (node: unknown): void => {
    const record = asRecord(node)
    if (!record) return
    const url = record.type === 'image' ? readText(record.url) : null
    const key = url === null ? null : resolveWispReadmeAssetPath(path, url)
    // Object.hasOwn keeps a name such as "constructor" from matching something inherited.
    if (url !== null && key !== null && Object.hasOwn(images, key)) sources.set(url, { uri: images[key] as string })
    for (const value of Object.values(record)) visit(value)
  }
  visit(parseMobileMarkdown(markdown))
  return sources
}
