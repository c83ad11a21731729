import { isWindowsPath, withPlainSlashes } from '@/labels/projects/project-order-keys'

/** Whether two paths of one computer name the same folder, however each was written. */
export const workspacePathsEqual = (a: string, b: string): boolean => comparable(a) === comparable(b)

function comparable(path: string): string {
  const trimmed = path.trim()
  const plain = withPlainSlashes(trimmed)
  return isWindowsPath(trimmed) ? plain.toLowerCase() : plain
}
