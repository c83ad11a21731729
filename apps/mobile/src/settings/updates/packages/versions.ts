const DIGITS = /^\d+(?:\.\d+)*$/

/** Digits with dots: 1.2, 1.2.0, 01.2. */
export const isSupportedBundleVersion = (version: string): boolean =>
  DIGITS.test(version) && version.split('.').every((part) => Number.isSafeInteger(Number(part)))

/** -1, 0 or 1, part by part; what is missing or is no number counts as 0. */
export function compareVersions(a: string | number, b: string | number): -1 | 0 | 1 {
  const [first, second] = [a, b].map((version) => String(version).split('.').map(Number)) as [number[], number[]]
  for (let place = 0; place < Math.max(first.length, second.length); place++) {
    const [own = 0, other = 0] = [first[place], second[place]].map((part) => (Number.isFinite(part) ? part : 0))
    if (own !== other) return own > other ? 1 : -1
  }
  return 0
}
