/*
 * Turns the target of a link into an absolute path, and an absolute path into one relative to a
 * task's folder. Both work on the text alone and ask no file system. The shape of the folder
 * decides which separator is used and whether letter case counts.
 */
import { isAbsolutePathShape } from './chat-path-links'

const DRIVE_PATH = /^[A-Za-z]:[\\/]/

function withoutTrailing(text: string, characters: string): string {
  let end = text.length
  while (end > 0 && characters.includes(text[end - 1] as string)) end--
  return text.slice(0, end)
}

/** The absolute path that a link means in a task with this folder. */
export function resolveChatAbsPath(href: string, workdir: string): string {
  if (href.startsWith('file://')) {
    let path = href.slice(7)
    try {
      path = decodeURIComponent(path)
    } catch {
      // A "%" that encodes nothing belongs to the name.
    }
    return /^\/[A-Za-z]:[\\/]/.test(path) ? path.slice(1) : path
  }
  let target = href
  if (DRIVE_PATH.test(workdir) || workdir.startsWith('\\\\') || workdir.startsWith('//')) {
    // A bare /C: becomes C:/, because C: alone means the current folder of that drive on Windows.
    if (/^\/[A-Za-z]:$/.test(target)) return `${target.slice(1)}/`
    if (/^\/[A-Za-z]:[\\/]./s.test(target)) target = target.slice(1)
  }
  if (isAbsolutePathShape(target)) return target
  const separator = workdir.includes('\\') ? '\\' : '/'
  if (separator === '\\') target = target.replaceAll('/', '\\')
  // The folder "/" would be stripped to nothing, so it is put back, and the next line adds no
  // second slash to it.
  const base = withoutTrailing(workdir, '\\/') || (workdir.startsWith('/') ? '/' : workdir)
  return base === '/' ? `/${target}` : `${base}${separator}${target}`
}

export function dropDotSegments(path: string): string {
  const kept = path.split('/').filter((segment) => segment !== '.' && segment !== '')
  return (path.startsWith('/') ? '/' : '') + kept.join('/')
}

/** The path below the task's folder, or null for one that lies elsewhere. */
export function toWorkdirRel(workdir: string, absolutePath: string): string | null {
  if (!workdir || !absolutePath) return null
  const isPosix = workdir.startsWith('/')
  if (!isPosix && !(DRIVE_PATH.test(workdir) && DRIVE_PATH.test(absolutePath))) return null
  const path = dropDotSegments(isPosix ? absolutePath : absolutePath.replaceAll('\\', '/'))
  // A ".." is refused rather than resolved: /work/../x begins with /work/ but lies outside it.
  if ((isPosix && !path.startsWith('/')) || path.split('/').includes('..')) return null
  // The slash at the end keeps /work2/a from counting as inside /work. The folder itself gives
  // null as well.
  const folder = `${withoutTrailing(isPosix ? workdir : workdir.replaceAll('\\', '/'), '/')}/`
  const start = path.slice(0, folder.length)
  const isInside = isPosix ? start === folder : start.toLowerCase() === folder.toLowerCase()
  return (isInside && path.slice(folder.length)) || null
}
