// The app's program for Android, but with animations and worklets in its own runtime: a phone made of Node has no other.
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import config from '../../../metro.config.cjs'

const animations = /\/react-native-(reanimated|worklets)\//
const secondRuntime = /\/(memory\/shareable|memory\/synchronizable|runtimes|layoutReanimation\/web\/index)\.ts$/
const oneRuntime = resolve(import.meta.dirname, 'one-runtime.ts')

const resolveAsUsual = config.resolver.resolveRequest
config.resolver.resolveRequest = (context, name, platform) => {
  const found = resolveAsUsual(context, name, platform)
  if (found.type !== 'sourceFile' || !animations.test(found.filePath)) return found
  const plain = found.filePath.replace(/\.(native|android)\.(\w+)$/, '.$2')
  if (secondRuntime.test(plain)) return { type: 'sourceFile', filePath: oneRuntime }
  return existsSync(plain) ? { type: 'sourceFile', filePath: plain } : found
}
export default config
