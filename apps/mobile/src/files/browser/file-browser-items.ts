import { basenameRemotePath } from 'tamber-shared/remote-path'
import { i18n } from '@/i18n/i18n'
import { modernLocaleOf } from '@/i18n/locales'
import { readMoment } from '@/lib/read-record'
import { attachmentPreviewKind } from '../kinds/attachment-preview-kind'
import { formatByteSize } from '../kinds/preview-kinds'
import type { FolderEntry } from './folder-entries'
import { compareNames } from './name-order'

export type FileSort = 'name' | 'mtime' | 'size'
export type FileThumb = 'folder' | 'image' | 'doc' | 'type'

/** One entry of a folder as the screens of files show it. */
export interface FileBrowserItem {
  key: string
  name: string
  relPath: string
  kind: 'dir' | 'file'
  sizeBytes: number
  mtimeMs: number
}

const DOCUMENTS = ['text', 'markdown', 'html']

/**
 * What stands for the entry in a grid: its picture, its first lines, or a sign for its type. Asked for the cells in sight:
 * for ten thousand names it takes longer than all the rest.
 */
export function fileThumbKind({ kind: entryKind, name }: Pick<FileBrowserItem, 'kind' | 'name'>): FileThumb {
  if (entryKind === 'dir') return 'folder'
  const kind = attachmentPreviewKind(name)
  if (kind === 'image') return 'image'
  return DOCUMENTS.includes(kind) ? 'doc' : 'type'
}

const byName = (a: FolderEntry, b: FolderEntry) => compareNames(a.name, b.name)
const ORDERS: Record<FileSort, (a: FolderEntry, b: FolderEntry) => number> = {
  name: byName,
  mtime: (a, b) => b.mtimeMs - a.mtimeMs || byName(a, b),
  size: (a, b) => b.size - a.size || byName(a, b),
}

/** Folders first, whatever the order. */
export function buildFileBrowserGridItems(entries: readonly FolderEntry[], sort: FileSort): FileBrowserItem[] {
  const inOrder = (type: FolderEntry['type']) => entries.filter((entry) => entry.type === type).sort(ORDERS[sort])
  return [...inOrder('directory'), ...inOrder('file')].map(({ type, name, relPath, size, mtimeMs }) => ({
    key: `${type}:${relPath}`,
    name,
    relPath,
    kind: type === 'directory' ? 'dir' : 'file',
    sizeBytes: size,
    mtimeMs,
  }))
}

/** Size and date. Made for the rows in sight: a large folder would spend a second on its dates. */
export function fileMetaLabel({ kind, sizeBytes, mtimeMs }: FileBrowserItem, nowMs = Date.now()): string {
  const parts = [kind === 'file' && formatByteSize(sizeBytes), formatFileBrowserDate(mtimeMs, nowMs)]
  return parts.filter(Boolean).join(' · ')
}

const DAY_MS = 86_400_000
const midnightOf = (ms: number) => new Date(ms).setHours(0, 0, 0, 0)
const formats = new Map<string, Intl.DateTimeFormat>()
function format(ms: number, options: Intl.DateTimeFormatOptions): string {
  const language = modernLocaleOf(i18n.language)
  const key = JSON.stringify([language, options])
  let known = formats.get(key)
  if (!known) {
    known = new Intl.DateTimeFormat(language, options)
    formats.set(key, known)
  }
  return known.format(ms)
}

export function formatFileBrowserDate(ms: number, nowMs: number): string {
  if (!readMoment(ms)) return ''
  const days = Math.round((midnightOf(nowMs) - midnightOf(ms)) / DAY_MS)
  if (days === 0 || days === 1) {
    const time = format(ms, { hour: '2-digit', minute: '2-digit' })
    return i18n.t(`files.presentation.grid.${days === 0 ? 'today' : 'yesterday'}`, { time })
  }
  const isThisYear = new Date(ms).getFullYear() === new Date(nowMs).getFullYear()
  return format(ms, { day: 'numeric', month: 'short', ...(!isThisYear && { year: 'numeric' }) })
}

export function summarizeFileBrowserGrid(items: readonly FileBrowserItem[]): string {
  const dirs = items.filter(({ kind }) => kind === 'dir').length
  const files = items.length - dirs
  const text = (key: string, values?: object) => i18n.t(`files.presentation.grid.${key}`, { ...values })
  if (items.length === 0) return text('empty')
  if (dirs > 0 && files > 0) return text('summaryMixed', { dirs, files })
  return dirs > 0 ? text('summaryDirs', { count: dirs }) : text('summaryFiles', { count: files })
}

export interface WorkdirPathLevel {
  label: string
  relPath: string
  current: boolean
}

/** The way from the task's folder to the one that is shown. */
export function buildWorkdirPathLevels(relPath: string, workdir: string): WorkdirPathLevel[] {
  const segments = relPath.split('/').filter(Boolean)
  const rootLabel = segments.length === 0 ? i18n.t('files.presentation.grid.workdir') : basenameRemotePath(workdir)
  return [rootLabel || workdir, ...segments].map((label, depth) => ({
    label,
    relPath: segments.slice(0, depth).join('/'),
    current: depth === segments.length,
  }))
}

export interface FileNameMatch {
  name: string
  relPath: string
  dirRelPath: string
}
const MOST_NAMES = 500

/** Each word must stand somewhere in the path; what has them in its own name comes first. */
export function filterFileNameMatches(files: readonly string[], query: string): FileNameMatch[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  if (words.length === 0) return []
  const inName: FileNameMatch[] = []
  const inPath: FileNameMatch[] = []
  for (const relPath of files) {
    const lower = relPath.toLowerCase()
    if (!words.every((word) => lower.includes(word))) continue
    const end = relPath.lastIndexOf('/')
    const match = { name: relPath.slice(end + 1), relPath, dirRelPath: end > 0 ? relPath.slice(0, end) : '' }
    const name = match.name.toLowerCase()
    if (words.every((word) => name.includes(word))) inName.push(match)
    else inPath.push(match)
    if (inName.length >= MOST_NAMES) break
  }
  return [...inName, ...inPath].slice(0, MOST_NAMES)
}
