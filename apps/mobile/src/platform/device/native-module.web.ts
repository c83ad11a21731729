/** The browser has none of the app's native modules. */
export function findNativeModule<Module extends object>(_name: string): Module | null {
  return null
}
