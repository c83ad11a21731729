/*
 * Looks up the native installer once, when the module loads, and asks it which store installed the
 * app.
 */
import { findNativeModule } from '../device/native-module'
import type { PackageInstaller } from './package-installer-types'

export const packageInstaller = findNativeModule<PackageInstaller>('ZephynAppInstaller')

/** Such installations get their packages from the store. */
export function isGooglePlayInstallation(): boolean {
  try {
    // Without the module or its optional method the comparison sees undefined and gives false; a
    // call that throws ends the same way.
    return packageInstaller?.installerPackageName?.() === 'com.android.vending'
  } catch {
    return false
  }
}
