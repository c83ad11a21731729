const MINUTE = 60_000
const UNITS: [number, string][] = [
  [24 * 60 * MINUTE, 'd'],
  [60 * MINUTE, 'h'],
  [MINUTE, 'm'],
]

/** How long ago, in as few signs as a list has room for: "12m", "3h", "2d"; nothing within the last minute. */
export function shortAge(time: string, now: number): string {
  const age = now - Date.parse(time)
  for (const [unit, sign] of UNITS) if (age >= unit) return `${Math.floor(age / unit)}${sign}`
  return ''
}
