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
const ENTRANCES = /\/(Bounce|Flip|Lightspeed|Pinwheel|Roll|Rotate|Slide|Stretch|Zoom)(\.js)?$/
const resolve = config.resolver.resolveRequest
config.resolver.resolveRequest = (context, name, platform) => {
  const asksFrom = (library) => context.originModulePath.includes(`/node_modules/${library}/`)
  // Nothing in the app rolls, bounces or zooms.
  if (ENTRANCES.test(name) && asksFrom('react-native-reanimated')) return { type: 'empty' }
  // Asked for while developing only.
  if (name.endsWith('/validate-worklets-version') && !context.dev) return { type: 'empty' }
  if (name.endsWith('/modules/useLocale') && asksFrom('react-native-web')) return own('stable-locale.js')
  if (name.endsWith('/helpers/objectSpread2') && asksFrom('react-native-web')) return own('object-spread.js')
  if (name === './head' && asksFrom('expo-router')) return own('no-head.js')
  if (name === 'react-native-svg' && platform === 'web') return own('plain-svg.js')
  return (resolve ?? context.resolveRequest)(context, name, platform)
}

module.exports = config
