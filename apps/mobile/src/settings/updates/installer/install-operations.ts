/*
 * Binds package download, permission, installation and removal to the device behind one interface.
 * An installation first waits until the app is in the foreground, then takes its turn in the queue
 * that downloads and removals share. There it copies the package, verifies that copy if asked, and
 * hands the same copy to the system. The abort signal is looked at again after the waits, since it
 * may fire during any of them.
 */
import { appState } from '@/platform/device/app-state'
import { openUrl } from '@/platform/device/links'
import { files } from '@/platform/files/files'
import { packageInstaller } from '@/platform/updates/package-installer'
import type { PackageVerification } from '../packages/release-manifests'
import { cancelled, throwIfAborted } from './cancellation'
import { copyPackage, downloadPackage, inPackageOrder, type ReportProgress } from './package-downloads'

/** The file is not the package that was announced. */
export class DamagedPackageError extends Error {}

/** What the installer needs of the device. */
export interface AndroidInstallOperations {
  supported(): boolean
  hasPermission(): Promise<boolean>
  requestPermission(): Promise<unknown>
  download(
    url: string,
    signal: AbortSignal,
    onProgress: ReportProgress,
    identity: string | null,
    wifiOnly?: boolean,
  ): Promise<string>
  waitForForeground(signal: AbortSignal): Promise<void>
  install(path: string, installArgument: string, signal: AbortSignal, verification?: PackageVerification): Promise<void>
  remove(path: string): Promise<void>
  openBrowser(url: string): Promise<void>
}

function native() {
  // Callers that are async functions turn this throw into a rejected promise.
  if (!packageInstaller) throw new Error('Package installation unavailable')
  return packageInstaller
}

/** The system shows its installer only over an app that the user sees. */
function waitForForeground(signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    // An abort that has already happened fires no event, so it must be looked for before
    // listening.
    if (signal.aborted) return reject(cancelled())
    if (appState.get() === 'active') return resolve()
    const stop = appState.subscribe(() => {
      if (appState.get() !== 'active') return
      finish()
      resolve()
    })
    const giveUp = () => {
      finish()
      reject(cancelled())
    }
    // Both ways out end both subscriptions, so neither listener outlives the promise.
    const finish = () => {
      stop()
      signal.removeEventListener('abort', giveUp)
    }
    signal.addEventListener('abort', giveUp, { once: true })
  })
}

export const installOperations: AndroidInstallOperations = {
  supported: () => packageInstaller?.isSupported() === true,
  hasPermission: async () => native().hasPermission(),
  requestPermission: async () => native().requestPermission(),
  download: downloadPackage,
  waitForForeground,
  async install(path, installArgument, signal, verification) {
    // The wait stands outside the queue, so an app in the background does not hold up downloads or
    // removals.
    await waitForForeground(signal)
    await inPackageOrder(async () => {
      // The turn in the queue may come long after the foreground was reached.
      throwIfAborted(signal)
      const copy = await copyPackage(path)
      try {
        throwIfAborted(signal)
        if (verification) {
          const { sha256, size, buildNumber } = verification
          if (!native().verify) throw new Error('Verified APK installation unavailable')
          // The copy is verified, not the original, because the copy is what gets installed. A
          // rejection here becomes DamagedPackageError with its cause kept.
          await native()
            .verify?.(copy, sha256, size, buildNumber)
            .catch((cause) => {
              throw new DamagedPackageError('The package is damaged', { cause })
            })
        }
        throwIfAborted(signal)
        await native().install(copy, installArgument)
      } catch (error) {
        // A copy that was not handed over is of no use. A failed removal is swallowed so that the
        // first error reaches the caller.
        await files.remove(copy).catch(() => undefined)
        throw error
      }
    })
  },
  remove: (path) => inPackageOrder(() => files.remove(path)),
  openBrowser: openUrl,
}
