import { matches, readName } from '../read-record.ts'

const SEGMENT = /^[a-zA-Z0-9_][a-zA-Z0-9._-]{0,63}$/
/** Names that mean a device on some computers, with whatever ending. */
const DEVICE = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\..*)?$/i

/** A path within a plugin's package that means the same file on every computer. */
export function isSafeWispRelativePath(path: unknown): path is string {
  const text = readName(path, 256)
  return text?.split('/').every((segment) => matches(SEGMENT, segment) && !DEVICE.test(segment)) === true
}

const isBelow = (path: string, folder: string) => path.startsWith(`${folder}/`)
/** Both can't be there at once. Takes paths in small letters, since many computers don't tell those from capitals. */
export const pathsConflict = (one: string, other: string): boolean =>
  one === other || isBelow(one, other) || isBelow(other, one)
export const isSameOrBelow = (path: string, folder: string): boolean => path === folder || isBelow(path, folder)
