import { existsSync, readFileSync, statSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { transformAsync } from '@babel/core'
import type { Plugin } from 'vitest/config'

const require = createRequire(import.meta.url)
const ENDINGS = ['.node.ts', '.web.tsx', '.web.ts', '.web.js', '.tsx', '.ts', '.mjs', '.js', '.json']
/** Parts of Expo's packages that only its own bundler can digest; nothing that a component test sees depends on them. */
const EMPTY = /(^|[/\\])(winter|async-require|ts-declarations)([/\\]|$)/

/** Packages that leave it to the app's own bundler to compile their worklets. */
const SHIPPED_WITH_WORKLETS = /node_modules\/react-native-gesture-handler\/.*Swipeable/

/** Pictures and fonts become their own names. */
const ASSET = /\brequire\((['"][^'"]+\.(?:png|webp|jpg|ttf|woff2)['"])\)/g
const NOTHING = fileURLToPath(new URL('./nothing.ts', import.meta.url))

function withEnding(path: string): string | null {
  for (const candidate of [path, join(path, 'index')]) {
    for (const ending of ENDINGS) if (existsSync(candidate + ending)) return candidate + ending
  }
  return null
}

/** Lets components run as they do in the browser: react-native-web, and the browser's twin of every module. */
export function reactNativeWeb(): Plugin {
  return {
    name: 'react-native-web',
    enforce: 'pre',
    config: () => ({
      define: { __DEV__: 'true', 'process.env.EXPO_OS': '"web"' },
      resolve: {
        mainFields: ['browser', 'module', 'main'],
        alias: [
          { find: /^react-native$/, replacement: 'react-native-web' },
          {
            find: /^react-native-svg$/,
            replacement: fileURLToPath(new URL('../plugins/plain-svg.js', import.meta.url)),
          },
          { find: /^expo-router$/, replacement: fileURLToPath(new URL('./expo-router.tsx', import.meta.url)) },
          {
            find: '@react-native/assets-registry/registry',
            replacement: 'react-native-web/dist/modules/AssetRegistry',
          },
        ],
      },
    }),
    resolveId(source, importer) {
      if (!/^[./]/.test(source) || !importer) return null
      if (importer.includes('node_modules/expo') && EMPTY.test(source)) return NOTHING
      const path = resolve(dirname(importer.split('?')[0] ?? ''), source)
      if (existsSync(path) && statSync(path).isFile()) {
        const web = path.replace(/\.(tsx?|js)$/, '.web.$1')
        return web !== path && existsSync(web) ? web : path
      }
      return withEnding(path)
    },
    load(id) {
      // Packages name source maps that they do not bring along, and Vite would tell of each.
      const isPackage = id.includes('/node_modules/') && /\.m?js$/.test(id)
      return isPackage ? readFileSync(id, 'utf8').replace(/^\/\/# sourceMappingURL=.*$/m, '') : null
    },
    async transform(source, id) {
      if (!/\.[jt]sx?$/.test(id) || (id.includes('/node_modules/') && !SHIPPED_WITH_WORKLETS.test(id))) return null
      const code = source.replace(ASSET, '$1')
      if (!/worklet|useAnimatedStyle|withTiming|lucide-react-native/.test(code))
        return code === source ? null : { code }
      const result = await transformAsync(code, {
        filename: id,
        babelrc: false,
        configFile: false,
        parserOpts: { plugins: ['typescript', 'jsx'] },
        plugins: [require.resolve('../plugins/single-icons.cjs'), require.resolve('react-native-worklets/plugin')],
        sourceMaps: true,
      })
      return result?.code ? { code: result.code, map: result.map } : null
    },
  }
}
