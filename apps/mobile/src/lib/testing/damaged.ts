/** For tests: records as a faulty computer, or a torn file, might bring them. */

const HOSTILE: readonly unknown[] = [
  ...[null, undefined, '', ' ', 0, -1, 1.7e18, Number.NaN, Number.POSITIVE_INFINITY, true, [], {}, [null], [[]]],
  ...[
    '__proto__',
    'constructor',
    '\ud800',
    '{"',
    '[object Object]',
    '2026-99-99',
    'zqt-file://%',
    `![](${'a'.repeat(99)}`,
  ],
  ...[{ length: 5 }, { toString: 1 }, JSON.parse('{"__proto__":{"text":1},"constructor":null,"type":"text"}')],
]

/** The same sequence of choices for a seed, so that a failure can be met again. */
export function chooser(seed: number) {
  let state = seed
  return (count: number) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0
    return Math.floor((state / 2 ** 32) * count)
  }
}

/** A copy with one member, at any depth, replaced, cut short, removed or renamed. */
export function damaged(value: unknown, choose: (count: number) => number): unknown {
  if (typeof value === 'string' && choose(2) === 0) {
    if (value.startsWith('{') && choose(2) === 0) return JSON.stringify(damaged(JSON.parse(value), choose))
    return value.slice(0, choose(value.length + 1))
  }
  if (typeof value !== 'object' || value === null || choose(6) === 0) return HOSTILE[choose(HOSTILE.length)]
  const names = Object.keys(value)
  const name = names[choose(names.length)]
  if (name === undefined) return HOSTILE[choose(HOSTILE.length)]
  if (Array.isArray(value)) return value.with(Number(name), damaged(value[Number(name)], choose))
  const { [name]: member, ...rest } = value as Record<string, unknown>
  const way = choose(8)
  if (way === 0) return rest
  if (way === 1) return { ...rest, [['__proto__', 'constructor', 'toString'][choose(3)] as string]: member }
  return { ...rest, [name]: damaged(member, choose) }
}
