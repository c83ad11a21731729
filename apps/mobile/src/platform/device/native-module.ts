import { requireOptionalNativeModule } from 'expo'

/** One of the app's own native modules, or null where this build does not have it. */
export function findNativeModule<Module extends object>(name: string): Module | null {
  return requireOptionalNativeModule<Module>(name)
}
