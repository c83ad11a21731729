/** Paths as they are written on this computer, whatever machine it runs on. */
export const sep = '/'

export function normalize(path: string): string {
  const parts: string[] = []
  const isAbsolute = path.startsWith(sep)
  for (const part of path.split(sep)) {
    if (part === '' || part === '.') continue
    if (part !== '..') parts.push(part)
    else if (parts.length > 0 && parts.at(-1) !== '..') parts.pop()
    else if (!isAbsolute) parts.push(part)
  }
  return (isAbsolute ? sep : '') + parts.join(sep) || '.'
}

export const join = (...parts: string[]): string => normalize(parts.filter(Boolean).join(sep))

/** The last absolute path and what follows it. */
export const resolve = (...paths: string[]): string =>
  join(
    ...paths.slice(
      Math.max(
        0,
        paths.findLastIndex((path) => path.startsWith(sep)),
      ),
    ),
  )

export function dirname(path: string): string {
  const end = path.lastIndexOf(sep)
  return end < 0 ? '.' : end === 0 ? sep : path.slice(0, end)
}

export const basename = (path: string): string => path.slice(path.lastIndexOf(sep) + 1)

/** With its dot; empty for a name that only begins with one. */
export function extname(path: string): string {
  const name = basename(path)
  const dot = name.lastIndexOf('.')
  return dot > 0 && name !== '..' ? name.slice(dot) : ''
}

export function relative(from: string, to: string): string {
  const start = normalize(from).split(sep).filter(Boolean)
  const end = normalize(to).split(sep).filter(Boolean)
  const same = start.findIndex((part, at) => part !== end[at])
  const shared = same < 0 ? start.length : same
  return [...start.slice(shared).map(() => '..'), ...end.slice(shared)].join(sep)
}
