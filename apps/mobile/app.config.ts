import type { ExpoConfig } from 'expo/config'
import { withPlainHttp } from './plugins/plain-http.ts'
import { DISPLAY_BRAND_NAME } from './src/theme/brand.ts'

const LIGHT = '#F5F1F8'
const DARK = '#272430'
const ACCENT = '#2879BE'

const FONTS = '../../node_modules/@expo-google-fonts'
const inter = (weight: number, name: string) => ({ weight, path: `${FONTS}/inter/${name}/Inter_${name}.ttf` })
const mono = (weight: number, name: string) => ({
  weight,
  path: `${FONTS}/jetbrains-mono/${name}/JetBrainsMono_${name}.ttf`,
})

const UPDATE_SERVER = process.env.EXPO_PUBLIC_UPDATE_SERVER_URL
const UPDATE_CERTIFICATE = process.env.UPDATE_CERTIFICATE
/** New scripts for an installed app, from the product's own server and signed with its key, or none at all. */
const updates: ExpoConfig['updates'] =
  UPDATE_SERVER && UPDATE_CERTIFICATE
    ? {
        url: `${UPDATE_SERVER}/manifest`,
        checkAutomatically: 'NEVER',
        fallbackToCacheTimeout: 0,
        // A run may give them other values, and no header besides.
        requestHeaders: {
          'x-zephyn-update-channel': 'release',
          'eas-client-id': '00000000-0000-4000-8000-000000000000',
        },
        codeSigningCertificate: UPDATE_CERTIFICATE,
        codeSigningMetadata: { keyid: 'main', alg: 'rsa-v1_5-sha256' },
      }
    : { enabled: false }

const config: ExpoConfig = {
  name: DISPLAY_BRAND_NAME,
  slug: 'zephyn',
  version: '1.0.0',
  scheme: ['zephyn', 'zirarivo', 'rorazazev'],
  platforms: ['android', 'web'],
  orientation: 'default',
  userInterfaceStyle: 'automatic',
  runtimeVersion: { policy: 'appVersion' },
  updates,
  icon: './assets/icon.png',
  android: {
    package: 'com.zq.zirarivo',
    versionCode: 1,
    // The template asks for it; nothing here uses it.
    blockedPermissions: ['android.permission.SYSTEM_ALERT_WINDOW'],
    adaptiveIcon: {
      foregroundImage: './assets/icon-foreground.png',
      monochromeImage: './assets/icon-monochrome.png',
      backgroundColor: LIGHT,
    },
  },
  web: { bundler: 'metro', output: 'single', favicon: './assets/favicon.png', lang: 'en' },
  // Where the edition announces its packages; see src/theme/edition.ts.
  extra: { edition: { androidManifestUrl: process.env.EDITION_ANDROID_MANIFEST_URL ?? '' } },
  // Each screen reads only the scripts that it needs itself.
  experiments: { chunking: { mode: 'granular' } },
  plugins: [
    // Another folder of routes makes another app of the same stack, to measure this one against.
    ['expo-router', { sitemap: false, root: process.env.ZEPHYN_ROUTES ?? 'app' }],
    [
      'expo-font',
      {
        android: {
          fonts: [
            {
              fontFamily: 'Inter',
              fontDefinitions: [
                inter(400, '400Regular'),
                inter(500, '500Medium'),
                inter(600, '600SemiBold'),
                inter(700, '700Bold'),
              ],
            },
            { fontFamily: 'JetBrains Mono', fontDefinitions: [mono(400, '400Regular'), mono(700, '700Bold')] },
          ],
        },
      },
    ],
    ['expo-audio', { enableBackgroundRecording: false, enableBackgroundPlayback: false }],
    'expo-secure-store',
    'expo-sqlite',
    ['expo-notifications', { icon: './assets/notification.png', color: ACCENT }],
    [
      'expo-splash-screen',
      {
        image: './assets/splash.png',
        imageWidth: 112,
        backgroundColor: LIGHT,
        dark: { image: './assets/splash-dark.png', backgroundColor: DARK },
      },
    ],
  ],
}

export default withPlainHttp(config)
