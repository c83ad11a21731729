import { createHash, randomBytes, randomUUID } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { PhoneContext } from './context'
import { createDatabaseModule } from './database'
import { createFileSystemModules } from './file-system'
import type { createNetwork } from './network'

const MANIFEST = { name: 'app', slug: 'zephyn', scheme: ['zephyn'], extra: { edition: { androidManifestUrl: '' } } }

/** The phone's facilities, as far as the app asks for them on its first road. */
export function createExpoModules(context: PhoneContext, network: ReturnType<typeof createNetwork>) {
  const { SharedObject, toAppBytes } = context
  const modules: Record<string, object> = {
    ...createFileSystemModules(context),
    ExpoApplication: { nativeApplicationVersion: '1.0.0', nativeBuildVersion: '1' },
    ExpoAsset: { downloadAsync: async (url: string) => url },
    ExpoClipboard: {},
    ExpoCrypto: {
      digest: (algorithm: string, out: Uint8Array, data: Uint8Array) =>
        out.set(createHash(algorithm.replace('-', '')).update(data).digest()),
      getRandomValues: (bytes: Uint8Array) => bytes.set(randomBytes(bytes.byteLength)),
      getRandomBytes: (length: number) => toAppBytes(randomBytes(length)),
      randomUUID,
    },
    ExpoCryptoAES: { EncryptionKey: SharedObject, SealedData: SharedObject },
    ExpoDevice: { deviceName: 'Pocket', modelName: 'Pocket', osName: 'Android', isDevice: true },
    ExpoDocumentPicker: {},
    ExpoFetchModule: network.fetch,
    ExpoFontLoader: { getLoadedFonts: () => [] },
    ExpoImage: { Image: SharedObject },
    ExpoImageManipulator: {},
    ExpoLinking: { getLinkingURL: () => null },
    ExpoLocalization: {
      getCalendars: () => [{ calendar: 'gregory', timeZone: 'UTC', uses24hourClock: true, firstWeekday: 1 }],
      getLocales: () => [{ languageTag: 'en-US', languageCode: 'en', regionCode: 'US' }],
    },
    ExpoNetwork: { getNetworkStateAsync: async () => ({ type: 'WIFI', isConnected: true, isInternetReachable: true }) },
    ExpoSQLite: createDatabaseModule(context),
    ExpoSecureStore: createSecretsModule(context),
    ExpoSharing: {},
    ExpoSplashScreen: { hide: () => undefined, internalPreventAutoHideAsync: async () => true },
    ExpoSystemUI: {},
    ExpoWebBrowser: {},
    ExponentConstants: { manifest: JSON.stringify(MANIFEST), executionEnvironment: 'bare', statusBarHeight: 24 },
    ExponentImagePicker: {},
  }
  return Object.fromEntries(
    Object.entries(modules).map(([name, own]) => [name, Object.assign(new SharedObject(), own)]),
  )
}

/** Kept like the phone's other storage, so that the app finds its secrets after a restart. */
function createSecretsModule({ folder }: PhoneContext) {
  const path = join(folder, 'secrets.json')
  const read = (): Record<string, string> => (existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : {})
  const write = (secrets: Record<string, string | undefined>) => writeFileSync(path, JSON.stringify(secrets))
  return {
    deleteValueWithKeyAsync: async (key: string) => write({ ...read(), [key]: undefined }),
    getValueWithKeyAsync: async (key: string) => read()[key] ?? null,
    setValueWithKeyAsync: async (value: string, key: string) => write({ ...read(), [key]: value }),
  }
}
