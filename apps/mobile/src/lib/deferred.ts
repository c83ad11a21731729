/** A promise whose ends its owner holds. `Promise.withResolvers` for engines that lack it. */
export interface Deferred<Value> {
  promise: Promise<Value>
  resolve: (value: Value | PromiseLike<Value>) => void
  reject: (reason?: unknown) => void
}

export function createDeferred<Value>(): Deferred<Value> {
  const ends = {} as Omit<Deferred<Value>, 'promise'>
  const promise = new Promise<Value>((resolve, reject) => Object.assign(ends, { resolve, reject }))
  return { promise, ...ends }
}
