const FIELDS = [
  { first: 0, last: 59 },
  { first: 0, last: 23 },
  { first: 1, last: 31 },
  { first: 1, last: 12 },
  { first: 0, last: 6 },
]
const MINUTE_MS = 60_000
const HORIZON = 366 * 24 * 60

function readField(text: string, { first, last }: { first: number; last: number }): Set<number> | null {
  const fitting = new Set<number>()
  for (const part of text.split(',')) {
    const [, from = '', , to, step = '1'] = /^(\*|\d+)(-(\d+))?(?:\/(\d+))?$/.exec(part) ?? []
    const start = from === '*' ? first : Number(from)
    const end = from === '*' || (step !== '1' && !to) ? last : Number(to ?? from)
    if (!from || start < first || end > last + 1 || Number(step) < 1) return null
    for (let value = start; value <= end; value += Number(step)) fitting.add(value)
  }
  return fitting
}

/** Null for what is no expression of five fields. */
function readCron(expression: string): Set<number>[] | null {
  const fields = expression.trim().split(/\s+/)
  const sets = FIELDS.map((range, at) => readField(fields[at] ?? '', range))
  // Sunday is 0 and 7.
  if (sets[4]?.has(7)) sets[4].add(0)
  return fields.length === FIELDS.length && sets.every((set) => set !== null) ? sets : null
}

/** The next minute after `now` that the expression names where the clocks show this zone's time; null for never. */
export function nextFiring(expression: string, now: number, timeZone?: string): number | null {
  const sets = readCron(expression)
  if (!sets) return null
  const format = new Intl.DateTimeFormat('en-US', {
    ...{ timeZone, hourCycle: 'h23', month: 'numeric', day: 'numeric', hour: 'numeric', minute: 'numeric' },
    weekday: 'short',
  })
  const fits = (time: number) => {
    const part = Object.fromEntries(format.formatToParts(time).map(({ type, value }) => [type, value]))
    const weekday = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'].indexOf(part.weekday ?? '')
    const values = [part.minute, part.hour, part.day, part.month, weekday].map(Number)
    return values.every((value, at) => sets[at]?.has(value))
  }
  const [minutes] = sets
  let time = (Math.floor(now / MINUTE_MS) + 1) * MINUTE_MS
  for (let at = 0; at < HORIZON; at++, time += MINUTE_MS)
    // Zones differ by quarters of an hour at most: whole hours without a fitting minute need no look at the calendar.
    if ((minutes?.size === 60 || mayFit(minutes, time)) && fits(time)) return time
  return null
}

const mayFit = (minutes: Set<number> | undefined, time: number): boolean => {
  const minute = Math.floor(time / MINUTE_MS) % 60
  return [0, 15, 30, 45].some((shift) => minutes?.has((minute + shift) % 60))
}
