const modules = new Map<string, object>()

export function findNativeModule<Module extends object>(name: string): Module | null {
  return (modules.get(name) as Module | undefined) ?? null
}

/** Tests play a device that has the module. */
export function provideNativeModule(name: string, module: object | null): void {
  if (module) modules.set(name, module)
  else modules.delete(name)
}
