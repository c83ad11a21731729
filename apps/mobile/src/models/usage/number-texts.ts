/** With commas, whatever the language: these figures stand among English labels. */
export const formatNumber = (value: number): string => Math.round(value).toLocaleString('en-US')

const UNITS: readonly [size: number, suffix: string][] = [
  [1e3, 'k'],
  [1e6, 'M'],
  [1e9, 'B'],
]

/** Short enough for one glance: 12.3k, 1M. */
export function formatCompactNumber(value: number): string {
  const rounded = Math.round(value)
  if (rounded < 1_000) return String(rounded)
  const tenths = (size: number) => Math.round((rounded * 10) / size)
  const [size, suffix] = UNITS.find(([candidate]) => tenths(candidate) < 10_000) ?? (UNITS[2] as (typeof UNITS)[number])
  return `${tenths(size) / 10}${suffix}`
}

/** A whole number, or one decimal where it says something. */
export const formatPercent = (value: number): string => `${Number(value.toFixed(1))}%`
