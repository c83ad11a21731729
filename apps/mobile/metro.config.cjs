const { readdirSync } = require('node:fs')
const { dirname, join } = require('node:path')
const { getDefaultConfig } = require('expo/metro-config')

const config = getDefaultConfig(__dirname)

// A module runs when something first needs it, not with everything that might. Each use then asks for it anew: too
// slow between the modules of the cryptography.
const crypto = join(dirname(require.resolve('@noble/hashes/sha2.js')), '..')
const eager = readdirSync(crypto, { recursive: true }).filter((name) => name.endsWith('.js'))
const blockList = Object.fromEntries(eager.map((name) => [join(crypto, name), true]))
config.transformer.getTransformOptions = async () => ({
  transform: { experimentalImportSupport: true, inlineRequires: { blockList } },
})

// Only browsers get minified text, and none that runs this app needs it in the words of 2009.
const { compress, output, ...minifier } = config.transformer.minifierConfig
config.transformer.minifierConfig = {
  ...minifier,
  ecma: 2020,
  compress: { ...compress, arrows: true, unsafe_methods: /^get$/, passes: 2 },
  output: { ...output, ecma: 2020 },
}

const own = (name) => ({ type: 'sourceFile', filePath: join(__dirname, 'plugins', name) })
/** Parts of react-native-web, and what stands for them. */
const FASTER = {
  '/createElement': 'create-element.js',
  '/useElementLayout': 'element-layout.js',
  '/useHover': 'hover.js',
  '/useLocale': 'locale.js',
  '/objectSpread2': 'object-spread.js',
  '/usePlatformMethods': 'platform-methods.js',
  '/usePressEvents': 'press-events.js',
  '/useResponderEvents': 'responder-events.js',
  '/StyleSheet': 'style-sheet.js',
}
const ENTRANCES = /\/(Bounce|Flip|Lightspeed|Pinwheel|Roll|Rotate|Slide|Stretch|Zoom)(\.js)?$/
const resolve = config.resolver.resolveRequest
config.resolver.resolveRequest = (context, name, platform) => {
  const asksFrom = (library) => context.originModulePath.includes(`/node_modules/${library}/`)
  // Nothing in the app rolls, bounces or zooms.
  if (ENTRANCES.test(name) && asksFrom('react-native-reanimated')) return { type: 'empty' }
  // Asked for while developing only.
  if (name.endsWith('/validate-worklets-version') && !context.dev) return { type: 'empty' }
  const isAboutDrawing = name.startsWith('react-native-web/') || asksFrom('react-native-web')
  const faster = isAboutDrawing && FASTER[name.slice(name.lastIndexOf('/'))]
  if (faster) return own(join('react-native-web', faster))
  if (name === './head' && asksFrom('expo-router')) return own('no-head.js')
  if (name === './NativeSafeAreaProvider' && platform === 'web') return own('safe-area.js')
  if (name === 'react-native-svg' && platform === 'web') return own('plain-svg.js')
  if (name.endsWith('/createLucideIcon.mjs') && platform === 'web') return own('plain-icon.js')
  return (resolve ?? context.resolveRequest)(context, name, platform)
}

module.exports = config
