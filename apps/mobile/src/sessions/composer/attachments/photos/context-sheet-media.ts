/*
 * Reads the newest photos or screenshots from the phone's library and prepares a chosen one for
 * upload. Reading goes through the permission check and ends in a cache per kind, from which a
 * view can start before its own read is done. Prefetching fills that cache without asking the
 * user, while loading may ask and reports refusal and failure as a status instead of throwing.
 * Resolving a photo is separate: it does throw, and converts HEIC to JPEG.
 */
import { i18n } from '@/i18n/i18n'
import { withDeadline } from '@/lib/abort'
import { type Clock, systemClock } from '@/lib/clock'
import { errorCode, WordedError } from '@/lib/coded-error'
import { deviceInfo } from '@/platform/device/device-info'
import { manipulateImage } from '@/platform/files/image-manipulator'
import type { ManipulateImage } from '@/platform/files/image-manipulator-types'
import { type LibraryPhoto, type PhotoLibrary, photoLibrary } from '@/platform/files/photo-library'
import { longEdgeResize } from '../../../outbox/attachments/image-preprocessing'

export type ContextSheetMediaAsset = LibraryPhoto
export type ContextSheetMediaKind = 'recent' | 'screenshots'
export type ContextSheetMediaStatus = 'idle' | 'loading' | 'ready' | 'denied' | 'unavailable'

const INFO_LIMIT_MS = 60_000
const HEIC_QUALITY = 0.9
const COUNTS: Record<ContextSheetMediaKind, number> = { recent: 24, screenshots: 60 }

export const canBrowsePhotoLibraryDirectly = (platform: string): boolean => platform === 'ios'
/**
 * As a default parameter this runs at each call that passes no library; an explicit null stays
 * null and means that none can be browsed.
 */
const browsable = () => (canBrowsePhotoLibraryDirectly(deviceInfo.platform) ? photoLibrary : null)

/**
 * Holds the result of the last successful read for each kind. The key leaves out the count, so a
 * read with another `first` replaces the list.
 */
const cache = new Map<ContextSheetMediaKind, ContextSheetMediaAsset[]>()
export const cachedContextSheetMedia = (kind: ContextSheetMediaKind): ContextSheetMediaAsset[] | null =>
  cache.get(kind) ?? null

/**
 * An undefined `first` takes the default count of the kind, which lets the loader hand on its
 * optional argument as it is.
 */
async function readAssets(library: PhotoLibrary, kind: ContextSheetMediaKind, first = COUNTS[kind]) {
  const assets = await library.newest(first, kind === 'screenshots')
  cache.set(kind, assets)
  return assets
}

/** Ahead of the sheet; asks the user nothing. */
export async function prefetchContextSheetMediaAssets(
  kind: ContextSheetMediaKind = 'recent',
  library = browsable(),
): Promise<void> {
  // A cached list, even an empty one, is enough to skip the read; only loading refreshes it.
  if (!library || cache.has(kind)) return
  try {
    if ((await library.readPermission()).granted) await readAssets(library, kind)
  } catch {
    // The sheet reads them itself.
  }
}

export async function loadContextSheetMedia(
  kind: ContextSheetMediaKind,
  first?: number,
  library = browsable(),
): Promise<{ status: ContextSheetMediaStatus; assets: ContextSheetMediaAsset[] }> {
  if (!library) return { status: 'unavailable', assets: [] }
  try {
    let permission = await library.readPermission()
    // The user is asked only while the system still allows it; after a final refusal the status is
    // `denied` without a prompt.
    if (!permission.granted && permission.canAskAgain) permission = await library.requestPermission()
    if (!permission.granted) return { status: 'denied', assets: [] }
    return { status: 'ready', assets: await readAssets(library, kind, first) }
  } catch {
    return { status: 'unavailable', assets: [] }
  }
}

/** Where the phone no longer asks, only its settings can allow it. */
export async function openPhotoSettingsIfRefused(library = browsable()): Promise<boolean> {
  const permission = await library?.readPermission()
  // False tells the caller that the settings were not opened, so it can go on to load, which may
  // ask for permission itself.
  if (!library || !permission || permission.granted || permission.canAskAgain) return false
  await library.openSettings()
  return true
}

export interface ResolvedMediaAsset {
  filename: string
  uri: string
  width: number
  height: number
  optimized?: true
}

const HEIC = /\.hei[cf]$/i

/** A photo of the library as a file that can be uploaded and that everybody can open. */
export async function resolveContextSheetMediaAssetForUpload(
  asset: ContextSheetMediaAsset,
  deps: { library?: Pick<PhotoLibrary, 'info'> | null; change?: ManipulateImage; clock?: Clock } = {},
): Promise<ResolvedMediaAsset> {
  const { library = photoLibrary, change = manipulateImage, clock = systemClock } = deps
  const timeout = () => new WordedError(i18n.t('interaction.contextSheet.icloudTimeout'))
  const reading = library ? withDeadline(library.info(asset.id), INFO_LIMIT_MS, clock, timeout) : null
  const info = await reading?.catch((error) => {
    // This one code means going on with what the asset already says about itself. Other errors
    // reach the caller.
    if (errorCode(error) === 'ERR_UNABLE_TO_LOAD') return null
    throw error
  })
  const { filename } = asset
  // `||` rather than `??`, so that a blank local address also falls back to the library's.
  const uri = info?.localUri?.trim() || asset.uri
  const width = info?.width ?? asset.width
  const height = info?.height ?? asset.height
  // Name and address are both tested, as either may reveal HEIC: `IMG_1.HEIC` is converted
  // whatever its address looks like.
  if (!HEIC.test(filename) && !HEIC.test(uri)) return { filename, uri, width, height }
  const changed = await change(uri, { resize: longEdgeResize(width, height), format: 'jpeg', compress: HEIC_QUALITY })
  // Address and measurements come from the converted picture, since the resize may have changed
  // them.
  return { filename: `${filename.replace(HEIC, '')}.jpg`, ...changed, optimized: true }
}
