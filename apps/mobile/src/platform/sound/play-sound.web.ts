/** Plays a short sound once. A browser that doesn't let it is silent. */
export function playSound(uri: string): void {
  void new Audio(uri).play().catch(() => undefined)
}
