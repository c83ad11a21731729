/*
 * Answers the app's lookups of native modules by name from a table that is built once. Most
 * entries sit behind a proxy that gives a function without effect for any unknown method, so only
 * answers that matter to the app are spelled out. Calls with consequences lead on to the screen,
 * the network, the dialogs or the callbacks in `Surroundings`.
 */
import type { Dialogs } from './dialogs'
import type { Size } from './layout'
import type { createNetwork } from './network'
import type { Screen } from './screen'

type Module = Record<string, unknown>

/** Whatever else the app asks of a module is done without a word. */
function willing(own: Module = {}): Module {
  return new Proxy(own, {
    // Symbols and `then` are passed through as they are. If `then` became a function without
    // effect, awaiting a module would take it for a promise and never finish.
    get: (known, name) =>
      name in known || typeof name === 'symbol' || name === 'then' ? known[String(name)] : () => undefined,
  })
}
/**
 * The constants are the same object at each call. What can change, such as the dimensions after a
 * turn, needs its own `getConstants` that reads the state anew.
 */
const withConstants = (constants: object, own: Module = {}) => willing({ ...own, getConstants: () => constants })

const no = (answer: (value: boolean) => void) => answer(false)

/** Those that need not do anything for the app to go on. */
const SILENT = [
  'FileReaderModule',
  'HeadlessJsTaskSupport',
  'ImageLoader',
  'KeyboardObserver',
  'NativeAnimatedModule',
  'NativeReactNativeFeatureFlagsCxx',
  'Networking',
  'PermissionsAndroid',
  'RNCWebViewModule',
  'RNSModule',
  'RNSVGRenderableModule',
  'RNSVGSvgViewModule',
  'SegmentFetcher',
  'ShareModule',
  'SoundManager',
  'ToastAndroid',
  'Vibration',
]

/**
 * Two pixels to each layout unit, and 320 dpi is twice Android's base of 160. A screen of 400 by
 * 800 gives 800 by 1600 pixels. Window and screen are the same, as the app fills the phone.
 */
export function pixelsOf({ width, height }: Size) {
  const pixels = { width: width * 2, height: height * 2, scale: 2, fontScale: 1, densityDpi: 320 }
  return { windowPhysicalPixels: pixels, screenPhysicalPixels: pixels }
}

interface Surroundings {
  report: (problem: string) => void
  /** What the app was opened with. */
  link: string | null
  /** Back has led out of the app. */
  leave: () => void
  dialogs: Dialogs
}

/** The modules that React Native itself finds on a phone. Null where this phone has none, as on some real ones. */
export function createSystemModules(
  screen: Screen,
  network: ReturnType<typeof createNetwork>,
  { report, link, leave, dialogs }: Surroundings,
): (name: string) => Module | null {
  const version = { major: 0, minor: 88, patch: 2, prerelease: null }
  // The silent modules are spread first, so an entry below with the same name would win over them.
  const modules: Record<string, Module | undefined> = {
    ...Object.fromEntries(SILENT.map((name) => [name, willing()])),
    AccessibilityInfo: willing({
      isAccessibilityServiceEnabled: no,
      isReduceMotionEnabled: no,
      isTouchExplorationEnabled: no,
    }),
    AppState: withConstants(
      { initialAppState: 'active' },
      { getCurrentAppState: (answer: (state: object) => void) => answer({ app_state: 'active' }) },
    ),
    Appearance: willing({ getColorScheme: () => 'light' }),
    BlobModule: withConstants({ BLOB_URI_SCHEME: 'content', BLOB_URI_HOST: 'blobs' }),
    DeviceEventManager: willing({ invokeDefaultBackPressHandler: leave }),
    DeviceInfo: willing({ getConstants: () => ({ Dimensions: pixelsOf(screen.size), isEdgeToEdge: true }) }),
    DialogManagerAndroid: willing(dialogs.module),
    ExceptionsManager: willing({ reportException: ({ message }: { message: string }) => report(message) }),
    I18nManager: withConstants({ isRTL: false, doLeftAndRightSwapInRTL: true, localeIdentifier: 'en_US' }),
    IntentAndroid: willing({ getInitialURL: async () => link, canOpenURL: async () => true }),
    NativeDOMCxx: willing(screen.document),
    NativeIdleCallbacksCxx: willing({
      // Runs after a millisecond whether or not anything is busy, and always claims 50 ms left. It
      // returns the timer itself, which is why `clearTimeout` can cancel it.
      requestIdleCallback: (run: (deadline: object) => void) =>
        setTimeout(() => run({ didTimeout: false, timeRemaining: () => 50 }), 1),
      cancelIdleCallback: clearTimeout,
    }),
    NativeMicrotasksCxx: { queueMicrotask },
    NativePerformanceCxx: willing({ now: () => performance.now(), timeOrigin: () => performance.timeOrigin }),
    PlatformConstants: withConstants({
      Brand: 'Acme',
      Manufacturer: 'Acme',
      Model: 'Pocket',
      Release: '15',
      Version: 35,
      isTesting: false,
      reactNativeVersion: version,
      uiMode: 'normal',
    }),
    RNCSafeAreaContext: withConstants({}),
    RNGestureHandlerModule: willing({ installUIRuntimeBindings: () => true }),
    SourceCode: withConstants({ scriptURL: 'file:///app.js' }),
    StatusBarManager: withConstants({ HEIGHT: 24, DEFAULT_BACKGROUND_COLOR: 0 }),
    UIManager: withConstants({}),
    WebSocketModule: willing(network.webSockets),
  }
  // A name that is not in the table gives null, not a willing module, so the app sees that module
  // as absent.
  return (name) => modules[name] ?? null
}
