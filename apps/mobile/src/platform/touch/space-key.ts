/** Keyboards of devices press what has the focus by themselves. */
export function pressWithSpaceKey(): (() => void) | undefined {
  return undefined
}
