/*
 * Offers no installer, so update code finds null and no store.
 */
import type { PackageInstaller } from './package-installer-types'

export const packageInstaller: PackageInstaller | null = null
export const isGooglePlayInstallation = (): boolean => false
