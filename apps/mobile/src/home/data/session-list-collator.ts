let collator: Intl.Collator | null = null

/** Compares as the device's own language sorts, whatever language the app speaks. */
export function compareSessionListStrings(a: string, b: string): number {
  collator ??= new Intl.Collator()
  return collator.compare(a, b)
}

/** The device's language may have changed while the app was away. */
export function clearSessionListCollator(): void {
  collator = null
}
