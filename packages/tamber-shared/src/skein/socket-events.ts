/**
 * Keeps a set of listeners for each event name and calls them in the order they were added. `on`
 * fills the sets, `once` adds a wrapper that removes itself, and `emit` walks over a copy, so that
 * listeners may come and go meanwhile.
 */
type Listener = (...values: never[]) => void
type Listeners<Events> = { [Name in keyof Events]?: Set<Events[Name]> }

/** What a socket tells those who use it. A listener that fails doesn't keep the others from hearing. */
export class SocketEvents<Events extends { [Name in keyof Events]: Listener }> {
  private readonly listeners: Listeners<Events> = {}

  on<Name extends keyof Events>(event: Name, listener: Events[Name]): this {
    const known = this.listeners[event] ?? new Set<Events[Name]>()
    this.listeners[event] = known
    known.add(listener)
    return this
  }

  once<Name extends keyof Events>(event: Name, listener: Events[Name]): this {
    const heard = ((...values: Parameters<Events[Name]>) => {
      // Removed before the call, so a listener that emits the same event again isn't called twice.
      this.listeners[event]?.delete(heard)
      listener(...values)
    }) as Events[Name]
    return this.on(event, heard)
  }

  emit<Name extends keyof Events>(event: Name, ...values: Parameters<Events[Name]>): void {
    for (const listener of [...(this.listeners[event] ?? [])]) {
      try {
        listener(...values)
      } catch (error) {
        console.error('A listener of the peer network failed', error)
      }
    }
  }
}
