export type DeviceEvents = (name: string, payload: unknown) => void

type Listener = (...args: unknown[]) => void

/** What every object is that app and system share. */
export class EventEmitter {
  private readonly listeners = new Map<string, Set<Listener>>()
  addListener(name: string, listener: Listener) {
    const all = this.listeners.get(name) ?? new Set()
    this.listeners.set(name, all.add(listener))
    return { remove: () => void all.delete(listener) }
  }
  removeListener(name: string, listener: Listener) {
    this.listeners.get(name)?.delete(listener)
  }
  removeAllListeners(name: string) {
    this.listeners.delete(name)
  }
  emit(name: string, ...args: unknown[]) {
    for (const listener of [...(this.listeners.get(name) ?? [])]) listener(...args)
  }
  listenerCount(name: string) {
    return this.listeners.get(name)?.size ?? 0
  }
}

export class SharedObject extends EventEmitter {
  release() {}
}

/** The app runs in a world of its own: what is handed in has to be made of that world's types. */
export interface PhoneContext {
  SharedObject: typeof SharedObject
  AppError: ErrorConstructor
  toAppBytes(bytes: Uint8Array): Uint8Array<ArrayBuffer>
  /** Where the phone's folders lie on this machine. */
  folder: string
  /** The system has ended the app. Its storage takes nothing more from it. */
  hasEnded(): boolean
  /** The address on this machine of what the app asks for. */
  reach(url: string): string
  /** Of the update server; nobody else trusts it. */
  certificate: string | null
}

/** Work of an ended app that was under way when it ended, such as a promise that is kept later, finds nothing here. */
export function closeWhenEnded<Module extends object>(module: Module, hasEnded: () => boolean): Module {
  for (const name of Object.getOwnPropertyNames(module)) {
    const { value } = Object.getOwnPropertyDescriptor(module, name) ?? {}
    if (typeof value !== 'function' || name === 'constructor') continue
    if (value.prototype instanceof EventEmitter) {
      for (let type = value.prototype; type !== SharedObject.prototype; type = Object.getPrototypeOf(type))
        closeWhenEnded(type, hasEnded)
    } else
      Object.assign(module, {
        [name](this: unknown, ...args: unknown[]) {
          if (hasEnded()) throw new Error('The app has ended')
          return value.apply(this, args)
        },
      })
  }
  return module
}
