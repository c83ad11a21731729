/*
 * Reads release announcements and decides whether the running app needs a new package. There are
 * two sources: the update service's release, which may force an update and is ignored when
 * malformed, and the Android manifest, which never forces and throws when malformed. Both give a
 * BundleUpdateEvaluation whose target says where the package is; the manifest's target also
 * carries the digest, size and build number to verify it by. The functions work on their arguments
 * alone and fetch nothing.
 */
import { asRecord, matches, readInteger, readText } from '@/lib/read-record'
import { compareVersions, isSupportedBundleVersion } from './versions'

/** What a downloaded package must be, before it is installed. */
export interface PackageVerification {
  /**
   * Small hexadecimal letters, 64 in all, as evaluateQuenmarAndroidRelease writes it.
   */
  sha256: string
  size: number
  buildNumber: number
}

/** An update that can be had, and where. */
export interface ForcedUpdateTarget {
  version: string
  runtimeVersion: string
  installUrl: string
  itmsUrl: string
  releaseNotes?: string
  verification?: PackageVerification
}

export interface BundleUpdateEvaluation {
  /**
   * When false, the target is null.
   */
  needsUpdate: boolean
  /** The running version may not be used any longer. */
  forced: boolean
  target: ForcedUpdateTarget | null
}

export interface LatestRelease extends Omit<ForcedUpdateTarget, 'verification'> {
  buildNumber: string | number
  minVersion?: string
}

/**
 * One shared object for all negative answers, so callers must not change it.
 */
const NO_UPDATE: BundleUpdateEvaluation = { needsUpdate: false, forced: false, target: null }
/**
 * Refuses leading zeros: 1.2.0 fits, 1.02.0 does not.
 */
const THREE_PARTS = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)$/
/**
 * The name has no slash, so packages in subfolders are refused.
 */
const PACKAGE_PATH = /^\/mobile\/android\/[a-zA-Z0-9._-]+\.apk$/
const MAX_PACKAGE_BYTES = 2_147_483_647

const trimmed = (value: unknown) => readText(value)?.trim() ?? ''

/** What the update service says of its newest release; null when one field is wrong. */
export function parseLatestRelease(value: unknown): LatestRelease | null {
  const record = asRecord(value)
  if (!record) return null
  const version = trimmed(record.version)
  const runtimeVersion = trimmed(record.runtimeVersion)
  const installUrl = trimmed(record.installUrl)
  const itmsUrl = trimmed(record.itmsUrl)
  const minVersion = trimmed(record.minVersion)
  // One of the two addresses is enough, but version and runtime are both required.
  if (!runtimeVersion || !isSupportedBundleVersion(version) || !(installUrl || itmsUrl)) return null
  // A blank minimum means none; one that is there but unreadable drops the release, so that it is
  // not taken for "no minimum".
  if (minVersion && !isSupportedBundleVersion(minVersion)) return null
  const { buildNumber, releaseNotes } = record
  return {
    ...{ version, runtimeVersion, installUrl, itmsUrl },
    buildNumber: typeof buildNumber === 'string' || typeof buildNumber === 'number' ? buildNumber : '',
    ...(typeof releaseNotes === 'string' && { releaseNotes }),
    ...(minVersion && { minVersion }),
  }
}

/** A new package is needed only when newer scripts can't run in this one, or this one is too old to be used. */
export function evaluateBundleUpdate(input: {
  currentRuntimeVersion: string | null | undefined
  currentVersion: string | null | undefined
  latest: unknown
}): BundleUpdateEvaluation {
  const release = parseLatestRelease(input.latest)
  const running = trimmed(input.currentVersion)
  const runtime = trimmed(input.currentRuntimeVersion)
  if (!release || !runtime || !isSupportedBundleVersion(running)) return NO_UPDATE
  // This comes before the minimum is looked at, so a release that is not newer never forces
  // anybody.
  if (compareVersions(release.version, running) <= 0) return NO_UPDATE
  const { buildNumber: _build, minVersion, ...target } = release
  // The release must reach the minimum itself, or the user would be locked out even after
  // updating. Running 1.4.0 with minimum 1.5.0 and release 1.5.0 is forced; with minimum 1.6.0 it
  // is not.
  const forced =
    minVersion !== undefined &&
    compareVersions(running, minVersion) < 0 &&
    compareVersions(release.version, minVersion) >= 0
  return forced || target.runtimeVersion !== runtime ? { needsUpdate: true, forced, target } : NO_UPDATE
}

export interface InstalledApp {
  version: string
  buildNumber: string | number | null
  appId: string | null
}

/** The edition's own announcement. Throws when it is not to be trusted; it never forces anybody. */
export function evaluateQuenmarAndroidRelease(
  manifest: unknown,
  { version, buildNumber, appId }: InstalledApp,
  manifestUrl: string,
): BundleUpdateEvaluation {
  const release = asRecord(manifest)
  if (!release) throw new Error('Invalid Quenmar release')
  const isVersion = (value: unknown): value is string => matches(THREE_PARTS, value) && isSupportedBundleVersion(value)
  // Number turns the text '4' into 4, and null into 0, which is below the minimum of 1.
  const runningBuild = readInteger(Number(buildNumber), 1)
  const offeredBuild = readInteger(release.buildNumber, 1)
  const size = readInteger(release.size, 1, MAX_PACKAGE_BYTES)
  const { installUrl, sha256, releaseNotes } = release
  const isOurs = release.schemaVersion === 1 && release.platform === 'android' && release.channel === 'release'
  // Without the check of appId, a null on both sides would count as a match.
  const isForThisApp = Boolean(appId) && release.appId === appId && isVersion(release.version) && isVersion(version)
  if (!isOurs || !isForThisApp || !runningBuild || !offeredBuild || !size || typeof installUrl !== 'string')
    throw new Error('Invalid Quenmar release metadata')
  if (!matches(/^[0-9a-f]{64}$/i, sha256)) throw new Error('Invalid Quenmar release metadata')
  checkPackageUrl(installUrl, manifestUrl)

  // The cast holds because isForThisApp was only true for a valid version string.
  const offered = release.version as string
  // The version may stay equal but the build must rise. With 1.4.0 build 4 running, 1.4.0 build 5
  // is an update; 1.3.9 build 9 and 1.5.0 build 4 are not.
  if (compareVersions(offered, version) < 0 || offeredBuild <= runningBuild) return NO_UPDATE
  const target: ForcedUpdateTarget = {
    ...{ version: offered, runtimeVersion: '', installUrl, itmsUrl: '' },
    ...(typeof releaseNotes === 'string' && { releaseNotes }),
    verification: { sha256: sha256.toLowerCase(), size, buildNumber: offeredBuild },
  }
  return { needsUpdate: true, forced: false, target }
}

/** Packages lie beside their announcement and nowhere else. */
function checkPackageUrl(installUrl: string, manifestUrl: string): void {
  const [url, home] = [new URL(installUrl), new URL(manifestUrl)]
  // The raw text is searched because a bare '?' at the end leaves url.search empty.
  const isPlain = !url.username && !url.password && !/[?#]/.test(installUrl)
  // The parser has already resolved '..' in pathname, so the pattern sees the real path. The
  // origin covers scheme, host and port.
  if (url.origin !== home.origin || !isPlain || !PACKAGE_PATH.test(url.pathname))
    throw new Error('Invalid Quenmar APK URL')
}

export function preferredInstallUrl(target: Pick<ForcedUpdateTarget, 'itmsUrl' | 'installUrl'>): string | null {
  // The itms address goes first; null means that neither is filled.
  return target.itmsUrl.trim() || target.installUrl.trim() || null
}

/** Stores and reviewers bring their own packages. */
export const shouldCheckBundleUpdate = (build: {
  isSelfHosted: boolean
  isReviewMode: boolean
  isTestFlightBuild: boolean
  isGooglePlayInstallation: boolean
}): boolean => build.isSelfHosted && !build.isReviewMode && !build.isTestFlightBuild && !build.isGooglePlayInstallation
