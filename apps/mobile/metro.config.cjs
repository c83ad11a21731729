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

const stableLocale = { type: 'sourceFile', filePath: join(__dirname, 'plugins/stable-locale.js') }
const ENTRANCES = /\/(Bounce|Flip|Lightspeed|Pinwheel|Roll|Rotate|Slide|Stretch|Zoom)(\.js)?$/
const resolve = config.resolver.resolveRequest
config.resolver.resolveRequest = (context, name, platform) => {
  const asksFrom = (library) => context.originModulePath.includes(`/node_modules/${library}/`)
  // Nothing in the app rolls, bounces or zooms.
  if (ENTRANCES.test(name) && asksFrom('react-native-reanimated')) return { type: 'empty' }
  if (name.endsWith('/modules/useLocale') && asksFrom('react-native-web')) return stableLocale
  return (resolve ?? context.resolveRequest)(context, name, platform)
}

module.exports = config
