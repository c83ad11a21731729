const DRIVE_ROOT = /^[A-Za-z]:\//

const withSlashes = (path: string) => path.trim().replaceAll('\\', '/')

/** One spelling for every way to name the same file, so that repeated reads of it can be told. */
export function readPathKey(path: string, workingDir = ''): string | null {
  const asked = withSlashes(path)
  if (asked === '') return null
  const folder = withSlashes(workingDir)
  const base = folder === '/' || /^[A-Za-z]:\/$/.test(folder) ? folder : folder.replace(/(?<!\/)\/+$/, '')
  const isAbsolute = asked.startsWith('/') || DRIVE_ROOT.test(asked)
  const full = isAbsolute || base === '' ? asked : `${base.replace(/\/$/, '')}/${asked}`
  const isShare = /^\/\/[^/]/.test(full)
  const prefix = isShare ? '//' : full.startsWith('/') ? '/' : ''
  const isRooted = prefix !== '' || DRIVE_ROOT.test(full)
  const kept: string[] = []
  for (const segment of full.slice(prefix.length).split('/')) {
    if (segment === '' || segment === '.') continue
    const last = kept.at(-1)
    if (segment !== '..') kept.push(segment)
    else if (last !== undefined && last !== '..') kept.pop()
    else if (!isRooted) kept.push(segment)
  }
  const key = prefix + kept.join('/')
  return isShare || DRIVE_ROOT.test(full) ? key.toLowerCase() : key
}
