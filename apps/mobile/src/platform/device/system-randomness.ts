import { randomBytes, randomUuid } from './crypto'

/** Shared code asks the engine for randomness. Android's has only `Math.random`, which no id may hang on: there the system lends its own. */
export function lendSystemRandomness(): void {
  if (globalThis.crypto !== undefined) return
  const getRandomValues = (array: ArrayBufferView) => {
    new Uint8Array(array.buffer, array.byteOffset, array.byteLength).set(randomBytes(array.byteLength))
    return array
  }
  globalThis.crypto = { randomUUID: () => randomUuid(), getRandomValues } as unknown as Crypto
}
