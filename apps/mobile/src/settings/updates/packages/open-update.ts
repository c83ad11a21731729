/*
 * Decides how a found update reaches the user: forced screen, Android installer, Google Play, or a
 * link. An offer tries the installer first and shows an alert only if that declines. Agreeing in
 * the alert leads to openBundleInstall, which chooses the way again, this time without asking for
 * confirmation. The automatic download uses the installer alone and stays silent if it declines.
 */
import { i18n } from '@/i18n/i18n'
import { showAlert } from '@/platform/device/alerts'
import { deviceInfo } from '@/platform/device/device-info'
import { openUrl } from '@/platform/device/links'
import { isGooglePlayInstallation } from '@/platform/updates/package-installer'
import { enterForcedUpdate } from '../forced/forced-update'
import { androidInstaller } from '../installer/android-installer'
import { type BundleUpdateEvaluation, type ForcedUpdateTarget, preferredInstallUrl } from './release-manifests'

/** False when others have to bring the package: the store, or the browser. */
function startAndroidInstall(target: ForcedUpdateTarget, confirm: boolean, automatic = false): boolean {
  const { version, installUrl, verification } = target
  // Google Play brings its own packages, and the installer can't work without a version and a URL.
  if (isGooglePlayInstallation() || !version || !installUrl) return false
  const releaseNotes = target.releaseNotes?.trim()
  return androidInstaller.start(
    { version, installUrl, ...(releaseNotes && { releaseNotes }), ...(verification && { verification }) },
    { confirm, ...(automatic && { automatic: true }) },
  )
}

async function openInstall(url: string): Promise<void> {
  try {
    await openUrl(url)
    // With this scheme iOS installs in the background and opens no page, so the user is told what
    // happens.
    if (url.startsWith('itms-services://'))
      showAlert({ title: i18n.t('update.installHintTitle'), message: i18n.t('update.installHintBody') })
  } catch {
    showAlert({ title: i18n.t('update.openInstallFailedTitle'), message: i18n.t('update.android.browserFailed') })
  }
}

function openGooglePlay(applicationId: string): void {
  const id = encodeURIComponent(applicationId)
  // The market link opens the store app; if nothing can open it, the web page of the same app is
  // tried.
  openUrl(`market://details?id=${id}`).catch(() => openInstall(`https://play.google.com/store/apps/details?id=${id}`))
}

/** Brings the update that the user has asked for, by whatever way this device has. */
export function openBundleInstall(target: ForcedUpdateTarget): void {
  if (isGooglePlayInstallation()) {
    if (deviceInfo.appId) openGooglePlay(deviceInfo.appId)
    return
  }
  const url = preferredInstallUrl(target)
  // The installer has the first try; the link is opened only if it answers false.
  if (!startAndroidInstall(target, false) && url) void openInstall(url)
}

export function updateTextOf({ releaseNotes }: Pick<ForcedUpdateTarget, 'releaseNotes'>): string {
  // Notes made of blanks only count as none, so no empty section is added.
  const notes = releaseNotes?.trim()
  return i18n.t('update.bundleAvailableBody') + (notes ? i18n.t('update.releaseNotes', { notes }) : '')
}

/** Offers an update that was found, or lets nobody past it. */
export function promptBundleUpdate({ forced, target }: BundleUpdateEvaluation, automatic = false): void {
  // An update without an address could not be had, so neither the offer nor the forced screen
  // appears.
  if (!target || !preferredInstallUrl(target)) return
  if (forced) enterForcedUpdate(target)
  else if (!startAndroidInstall(target, true, automatic)) offerUpdate(target)
}

function offerUpdate(target: ForcedUpdateTarget): void {
  showAlert({
    title: i18n.t('update.newVersionTitle'),
    message: updateTextOf(target),
    buttons: [
      { label: i18n.t('update.later'), style: 'cancel' },
      { label: i18n.t('update.goUpdate'), onPress: () => openBundleInstall(target) },
    ],
  })
}

/** Loads an update before anybody asks for it. */
export function downloadAndroidBundleUpdate({ forced, target }: BundleUpdateEvaluation): void {
  // Forced updates are left to promptBundleUpdate, which has a way of its own for them.
  if (target && !forced) startAndroidInstall(target, true, true)
}
