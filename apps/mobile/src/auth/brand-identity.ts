/*
 * Keeps the names of the product's editions in one frozen record and looks them up by region. The
 * lookups use the default region and this record unless the caller passes others.
 * `resolveZephynRegion` turns free text, such as a setting, into one of the regions that they
 * accept.
 */
import { BRAND_NAME } from '@/theme/brand'

export type ZephynRegion = 'cn' | 'global' | 'dev'
export const DEFAULT_ZEPHYN_REGION: ZephynRegion = 'global'

/**
 * Demands an entry for each region, so a region added to `ZephynRegion` doesn't compile until
 * every such table names it.
 */
type ByRegion<T> = Readonly<Record<ZephynRegion, T>>
export interface BrandIdentity {
  readonly displayName: string
  readonly executableName: string
  readonly executableNameByRegion: ByRegion<string>
  readonly appIdByRegion: ByRegion<string>
  readonly primaryScheme: string
  readonly legacySchemes: readonly string[]
  readonly userDataDirName: string
  readonly userDataDirNameByRegion: ByRegion<string>
  readonly legacyUserDataDirNames: readonly string[]
  readonly legacyUserDataDirNamesByRegion: ByRegion<readonly string[]>
  readonly legacyDialogueUserDataDirNamesByRegion: ByRegion<readonly string[]>
  readonly cdnPrefix: string
  readonly updaterName: string
  readonly dbFilePrefix: string
  readonly legacyDbFilePrefixes: readonly string[]
}

/**
 * Frozen by itself, since `Object.freeze` is shallow and several fields share this one array.
 */
const legacy = Object.freeze(['zqt-tamber'])
const none: readonly string[] = Object.freeze([])

/** The names under which the product is installed and linked to. The phone reads the link schemes. */
export const BRAND_IDENTITY: BrandIdentity = Object.freeze({
  displayName: BRAND_NAME,
  executableName: 'Zephyn',
  executableNameByRegion: Object.freeze({ cn: 'Zephyn', global: 'Zephyn', dev: 'RorazaZev' }),
  appIdByRegion: Object.freeze({ cn: 'com.zq.zirarivo', global: 'com.zq.zephyn', dev: 'com.zq.rorazazev' }),
  primaryScheme: 'zephyn',
  legacySchemes: legacy,
  userDataDirName: 'Zephyn',
  userDataDirNameByRegion: Object.freeze({ cn: 'Zephyn', global: 'ZephynGlobal', dev: 'RorazaZev' }),
  legacyUserDataDirNames: legacy,
  legacyUserDataDirNamesByRegion: Object.freeze({ cn: legacy, global: none, dev: none }),
  legacyDialogueUserDataDirNamesByRegion: Object.freeze({ cn: legacy, global: none, dev: none }),
  cdnPrefix: 'zephyn',
  updaterName: 'zephyn-updater',
  dbFilePrefix: 'zephyn',
  legacyDbFilePrefixes: legacy,
})

/**
 * Ignores case and outer spaces, so ' CN ' gives 'cn'. Null, undefined and blank text give the
 * default 'global'; anything else, such as 'eu', throws instead of falling back.
 */
export function resolveZephynRegion(value?: string | null): ZephynRegion {
  const region = value?.trim().toLowerCase()
  if (!region) return DEFAULT_ZEPHYN_REGION
  if (region === 'cn' || region === 'global' || region === 'dev') return region
  throw new Error(`Invalid Zephyn region: ${value}; expected cn, global or dev`)
}

export function brandAppId(region: ZephynRegion = DEFAULT_ZEPHYN_REGION, identity = BRAND_IDENTITY): string {
  return identity.appIdByRegion[region]
}
/**
 * Returns the whole app id, the same as `brandAppId`; without arguments that is 'com.zq.zephyn'.
 */
export const brandBundleIdPrefix = brandAppId

export function brandExecutableName(region: ZephynRegion = DEFAULT_ZEPHYN_REGION, identity = BRAND_IDENTITY): string {
  return identity.executableNameByRegion[region]
}

export function brandUserDataDirName(region: ZephynRegion = DEFAULT_ZEPHYN_REGION, identity = BRAND_IDENTITY): string {
  return identity.userDataDirNameByRegion[region]
}

/**
 * The present directory comes first, then the older ones: 'cn' gives 'Zephyn' and 'zqt-tamber',
 * 'global' only 'ZephynGlobal'.
 */
export function allUserDataDirNames(
  region: ZephynRegion = DEFAULT_ZEPHYN_REGION,
  identity = BRAND_IDENTITY,
): readonly string[] {
  return [identity.userDataDirNameByRegion[region], ...identity.legacyUserDataDirNamesByRegion[region]]
}

export function legacyDialogueUserDataDirNames(
  region: ZephynRegion = DEFAULT_ZEPHYN_REGION,
  identity = BRAND_IDENTITY,
): readonly string[] {
  return identity.legacyDialogueUserDataDirNamesByRegion[region]
}

/**
 * Takes no region: the older name is listed here even for editions whose own list is empty.
 */
export function legacyBrandUserDataDirNames(identity = BRAND_IDENTITY): readonly string[] {
  return identity.legacyUserDataDirNames
}

/** The scheme that links are written with, then those that are still understood. */
export function allDeepLinkSchemes(identity = BRAND_IDENTITY): readonly string[] {
  // A new array at each call, by default 'zephyn' and then 'zqt-tamber'.
  return [identity.primaryScheme, ...identity.legacySchemes]
}
