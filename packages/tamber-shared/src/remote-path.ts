const isSeparator = (char: string | undefined) => char === '/' || char === '\\'

/** The last component of a path on a computer, whichever separator that computer uses. */
export function basenameRemotePath(path: string): string {
  let end = path.length
  while (end > 0 && isSeparator(path[end - 1])) end -= 1
  let start = end
  while (start > 0 && !isSeparator(path[start - 1])) start -= 1
  return path.slice(start, end)
}
