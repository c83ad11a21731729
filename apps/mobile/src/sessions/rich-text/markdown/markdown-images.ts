/*
 * Finds the pictures of a markdown text and works out where each is loaded from, what it is called
 * and how large it is drawn. A path without a scheme is resolved against the task's folder and
 * wrapped in a "zqt-file" address, while an address with an image scheme is normalized and, if it
 * is a file address, gets a fresh query. The preview address builds on the load address and adds
 * the folder as "baseDir". Null means throughout that there is no usable address.
 */
import { ellipsize } from 'tamber-shared/cut-text'
import { i18n } from '@/i18n/i18n'
import { parseUrl } from '@/lib/parse-url'
import { classifyChatPathLinkTarget } from '../links/chat-path-links'
import { resolveChatAbsPath, toWorkdirRel } from '../links/workdir-paths'
import { hasImageScheme, normalizeImageUrlScheme } from './inline-candidates'
import { parseMobileMarkdown } from './markdown-document'
import type { MobileMarkdownImage } from './markdown-model'

/** The images of a text in their order. */
export function collectMobileMarkdownImages(text: string): MobileMarkdownImage[] {
  // Spares the parse for texts that cannot hold a picture, as one needs either "![" or an "img"
  // tag.
  if (!text.includes('![') && !/<img/i.test(text)) return []
  return parseMobileMarkdown(text)
    .flatMap((block) => {
      // Header and rows are lists of cells, and a cell is a list of inlines, so two levels have to
      // go.
      if (block.type === 'table') return [block.header, ...block.rows.map(({ cells }) => cells)].flat(2)
      return 'inlines' in block ? block.inlines : []
    })
    .filter((inline) => inline.type === 'image')
}

/** Whether the app loads the picture itself; all others come from the computer. */
export const isMobileMarkdownImageDirectUrl = (url: string): boolean => /^https?:\/\//i.test(url)

/** The address from which a picture of a task with this folder can be loaded. */
export function mobileMarkdownImageUrlForWorkdir(
  url: string,
  workdir?: string | null,
  version?: string | null,
  remoteHostId?: string | null,
  sessionId?: string | null,
): string | null {
  // Three outcomes: an empty list for a local task, the three members for a remote one, and null
  // for a remote one that lacks its folder or session. Null must stay distinct from the empty
  // list, because it stops the loading of files.
  const remotePlace: [string, string][] | null = !remoteHostId
    ? []
    : workdir && sessionId
      ? [
          ['sessionId', sessionId],
          ['remoteHostId', remoteHostId],
          ['workdir', workdir],
        ]
      : null
  if (!hasImageScheme(url)) {
    if (!workdir || !remotePlace || !classifyChatPathLinkTarget(url)) return null
    // The values are encoded below, so a "&" or "#" in a file name cannot end the path early.
    const query: [string, string][] = [['path', resolveChatAbsPath(url, workdir)], ...remotePlace]
    if (version) query.push(['v', version])
    return `zqt-file://open?${query.map(([name, value]) => `${name}=${encodeURIComponent(value)}`).join('&')}`
  }
  const address = normalizeImageUrlScheme(url)
  if (!address.startsWith('zqt-file://')) return address
  if (!remotePlace) return null
  // The listed names are removed even when no new value follows, so "v=old&sessionId=x" with
  // version "k2" and no remote host ends as "v=k2".
  return changeQuery(
    address,
    ['v', 'sessionId', 'remoteHostId', 'workdir'],
    [...remotePlace, ...(version ? ([['v', version]] as [string, string][]) : [])],
  )
}

/** The address with some members of its query replaced, or null when it names no file. */
function changeQuery(address: string, removed: string[], added: [string, string][]): string | null {
  const url = parseUrl(address)
  if (!url?.searchParams.get('path')) return null
  // Deleting comes before appending; the other way round the new values would be lost too.
  for (const name of removed) url.searchParams.delete(name)
  for (const [name, value] of added) url.searchParams.append(name, value)
  return url.href
}

/** The same for pictures that the app has to fetch, and of those only the ones within the task's folder. */
export function mobileMarkdownManagedImagePreviewUrl(
  ...args: Parameters<typeof mobileMarkdownImageUrlForWorkdir>
): string | null {
  const url = mobileMarkdownImageUrlForWorkdir(...args)
  if (!url || isMobileMarkdownImageDirectUrl(url)) return null
  if (!url.startsWith('zqt-file://')) return url
  const [, workdir] = args
  const path = parseUrl(url)?.searchParams.get('path')
  // The path is compared after decoding. "../a.png" in "/w" became "/w/../a.png", which lies
  // outside the folder and gives null.
  if (!workdir || !path || toWorkdirRel(workdir, path) === null) return null
  return changeQuery(url, ['baseDir'], [['baseDir', workdir]])
}

export function mobileMarkdownImageTitle(url: string, title?: string | null): string {
  if (title?.trim()) return title.trim()
  const segment = (url.split(/[?#]/, 1)[0] as string).split('/').at(-1) ?? ''
  const fallback = () => i18n.t('message.renderer.imageFallbackTitle')
  // Decoding throws on a broken escape such as "%E0.png"; the name is then shown as written.
  try {
    return decodeURIComponent(segment) || fallback()
  } catch {
    return segment || fallback()
  }
}

export const MOBILE_MARKDOWN_IMAGE_ALT_CHIP_MAX_UTF16_LENGTH = 256

export const mobileMarkdownImageAltChipText = (alt: string): string =>
  ellipsize(alt, MOBILE_MARKDOWN_IMAGE_ALT_CHIP_MAX_UTF16_LENGTH)

const DEFAULT_WIDTH = 150
const MAX_SIDE = 220

/** How large a picture within a text is drawn. */
export function mobileMarkdownInlineImageSize(image: Pick<MobileMarkdownImage, 'width' | 'height'>): {
  width: number
  height: number
} {
  const width = Math.min(image.width ?? DEFAULT_WIDTH, MAX_SIDE)
  // The height follows the width after its limit: 400 by 200 becomes 220 by 110. Without both
  // sides a given height is taken as it is, else three quarters of the width.
  const height =
    image.width && image.height
      ? Math.round((width * image.height) / image.width)
      : (image.height ?? Math.round(width * 0.75))
  // Very flat pictures would round to 0 and vanish: 1000 by 1 gives 0.22, which is raised to 1.
  return { width, height: Math.min(MAX_SIDE, Math.max(1, height)) }
}
