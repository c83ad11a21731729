/*
 * Builds the table of native modules that the app looks up by name. Many give fixed answers, while
 * hashing, random bytes, files, database and secrets do real work on this machine. What leaves the
 * app, such as copied text, shared files and opened links, goes to `outside`. At the end each
 * module is closed against calls from an ended app and placed on a `SharedObject`, which gives it
 * listeners and events.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { closeWhenEnded, type PhoneContext } from './context'
import { createDatabaseModule } from './database'
import { createFileSystemModules } from './file-system'
import type { createNetwork } from './network'
import { PICTURE_VIEW } from './pictures'

/** The other apps of the phone, as far as this one has to do with them. */
export interface OutsideApp {
  /**
   * Read at each paste and replaced at each copy, so a text set here from outside is what the app
   * pastes next.
   */
  clipboard: string
  /** Files that were given to them. */
  shared: string[]
  browse(url: string): void
}

const NO_EVENTS = { validAttributes: {}, directEventTypes: {} }

/** What the app may tell a view that is no part of React Native, and hear from it. */
export const viewConfigOf = (module: string) => (module === 'ExpoImage' ? PICTURE_VIEW : NO_EVENTS)

/** The phone's facilities, as far as the app asks for them. */
export function createExpoModules(
  context: PhoneContext,
  network: ReturnType<typeof createNetwork>,
  pickers: Record<string, object>,
  outside: OutsideApp,
  /** Where the edition announces its packages. */
  androidManifestUrl: string,
) {
  const { SharedObject, toAppBytes, hasEnded } = context
  const manifest = { name: 'app', slug: 'zephyn', scheme: ['zephyn'], extra: { edition: { androidManifestUrl } } }
  // Of two entries with the same name the later one wins, so the named ones below replace those of
  // `pickers`.
  const modules: Record<string, object> = {
    ...pickers,
    ...createFileSystemModules(context, network.upload),
    ExpoApplication: {
      applicationId: 'com.zq.zirarivo',
      nativeApplicationVersion: '1.0.0',
      nativeBuildVersion: '1',
    },
    ExpoAsset: { downloadAsync: async (url: string) => url },
    ExpoClipboard: {
      getStringAsync: async () => outside.clipboard,
      setStringAsync: async (text: string) => {
        outside.clipboard = text
      },
    },
    ExpoCrypto: {
      // Node knows the algorithm without the hyphen: 'SHA-256' becomes 'SHA256'. The digest is
      // written into the caller's array, which must have room for it, 32 bytes in this case; `set`
      // throws if it is shorter.
      digest: (algorithm: string, out: Uint8Array, data: Uint8Array) =>
        out.set(createHash(algorithm.replace('-', '')).update(data).digest()),
      // Fills the caller's array in place, whereas `getRandomBytes` makes a new one.
      getRandomValues: (bytes: Uint8Array) => bytes.set(randomBytes(bytes.byteLength)),
      // `randomBytes` gives a Buffer of this process, so it is copied into an array of the app's
      // world.
      getRandomBytes: (length: number) => toAppBytes(randomBytes(length)),
      randomUUID,
    },
    ExpoCryptoAES: { EncryptionKey: SharedObject, SealedData: SharedObject },
    ExpoDevice: { deviceName: 'Pocket', modelName: 'Pocket', osName: 'Android', isDevice: true },
    ExpoFetchModule: network.fetch,
    ExpoFontLoader: { getLoadedFonts: () => [] },
    ExpoImage: { Image: SharedObject },
    ExpoLinking: { getLinkingURL: () => null },
    ExpoLocalization: {
      getCalendars: () => [{ calendar: 'gregory', timeZone: 'UTC', uses24hourClock: true, firstWeekday: 1 }],
      getLocales: () => [{ languageTag: 'en-US', languageCode: 'en', regionCode: 'US' }],
    },
    ExpoNetwork: { getNetworkStateAsync: async () => ({ type: 'WIFI', isConnected: true, isInternetReachable: true }) },
    ExpoSQLite: createDatabaseModule(context),
    ExpoSecureStore: createSecretsModule(context),
    ExpoSharing: { shareAsync: async (uri: string) => void outside.shared.push(uri) },
    ExpoSplashScreen: { hide: () => undefined, internalPreventAutoHideAsync: async () => true },
    ExpoSystemUI: {},
    ExpoWebBrowser: {
      openBrowserAsync: async (url: string) => {
        // The answer doesn't wait for anything that `browse` sets going.
        outside.browse(url)
        return { type: 'opened' }
      },
    },
    ExponentConstants: { manifest: JSON.stringify(manifest), executionEnvironment: 'bare', statusBarHeight: 24 },
  }
  // After the end a module's functions throw at the call itself, even the async ones, rather than
  // giving a rejected promise. Classes among the entries stay as they are, but the methods on
  // their prototypes are closed in the same way.
  return Object.fromEntries(
    Object.entries(modules).map(([name, own]) => [
      name,
      Object.assign(new SharedObject(), closeWhenEnded(own, hasEnded)),
    ]),
  )
}

/** Kept like the phone's other storage, so that the app finds its secrets after a restart. */
function createSecretsModule({ folder }: PhoneContext) {
  const path = join(folder, 'secrets.json')
  // Read from disk at each call, so nothing is held in memory that a restart could lose. A missing
  // file counts as no secrets.
  const read = (): Record<string, string> => (existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : {})
  // `JSON.stringify` leaves out keys whose value is undefined, which is how a secret is deleted:
  // `{ a: '1', b: undefined }` is stored with `a` alone.
  const write = (secrets: Record<string, string | undefined>) => writeFileSync(path, JSON.stringify(secrets))
  return {
    deleteValueWithKeyAsync: async (key: string) => write({ ...read(), [key]: undefined }),
    // An unknown key gives null; an empty string that was stored comes back as it is.
    getValueWithKeyAsync: async (key: string) => read()[key] ?? null,
    // The value comes before the key. Reading and writing happen without an `await` between them,
    // so two calls can't overwrite each other's change.
    setValueWithKeyAsync: async (value: string, key: string) => write({ ...read(), [key]: value }),
  }
}
