import { AndroidConfig, type ConfigPlugin, withAndroidManifest } from 'expo/config-plugins'

/**
 * Android knows only fixed names to which an app may speak without encryption, and somebody's own relay has an address
 * of their Wi-Fi. The app itself therefore says to whom it does: see src/platform/network/plain-http.ts.
 */
export const withPlainHttp: ConfigPlugin = (config) =>
  withAndroidManifest(config, (mod) => {
    const application = AndroidConfig.Manifest.getMainApplicationOrThrow(mod.modResults)
    application.$['android:usesCleartextTraffic'] = 'true'
    return mod
  })
