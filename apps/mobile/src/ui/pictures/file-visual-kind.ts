/**
 * Sorts files into a small set of visual kinds and gives each kind a glyph name and a short label.
 * Lookup goes from the most specific clue to the vaguest: whole file name, then last extension,
 * then MIME type, and finally the plain file kind. The tables are built once when the module loads
 * and are only read afterwards.
 */
export type FileVisualKind =
  | 'code'
  | 'text'
  | 'pdf'
  | 'document'
  | 'sheet'
  | 'slide'
  | 'image'
  | 'audio'
  | 'video'
  | 'archive'
  | 'database'
  | 'file'

/**
 * The literal types are kept, so the icon table can be keyed by exactly these names; several kinds
 * may share one glyph.
 */
export const FILE_VISUAL_GLYPHS = {
  code: 'FileCode',
  text: 'FileText',
  pdf: 'FileText',
  document: 'FileText',
  sheet: 'FileSpreadsheet',
  slide: 'FileChartColumn',
  image: 'FileImage',
  audio: 'FileAudio',
  video: 'FileVideo',
  archive: 'FileArchive',
  database: 'Database',
  file: 'File',
} as const satisfies Record<FileVisualKind, string>

export const FILE_VISUAL_LABELS: Record<FileVisualKind, string | null> = {
  code: '<>',
  text: 'TXT',
  pdf: 'PDF',
  document: 'DOC',
  sheet: 'XLS',
  slide: 'PPT',
  image: 'IMG',
  audio: 'AUD',
  video: 'VID',
  archive: 'ARC',
  database: 'DB',
  file: null,
}

/**
 * Extensions are lower case, without a dot and parted by single spaces, because the list is split
 * on one space and compared with a lowercased name.
 */
const EXTENSIONS: Partial<Record<FileVisualKind, string>> = {
  code: 'ts tsx js jsx mjs cjs py rb go rs java kt kts swift c h cpp cc cxx hpp cs php dart lua scala sc groovy gradle pl pm r hs proto sh bash zsh ps1 yaml yml toml ini json jsonc xml html htm xhtml vue svelte css scss sass less sql graphql gql diff patch csproj sln shader unityproj asmdef dockerfile makefile mk',
  text: 'md mdx markdown mdown mkdn mkd txt text log rst',
  pdf: 'pdf',
  document: 'doc docx rtf odt pages',
  sheet: 'xls xlsx xlsm csv tsv ods numbers',
  slide: 'ppt pptx odp key',
  image: 'png jpg jpeg gif webp bmp ico tga tif tiff svg avif heic heif',
  audio: 'mp3 m4a wav flac ogg aac aiff opus',
  video: 'mp4 mov webm mkv avi m4v mpeg mpg',
  archive: 'zip 7z rar tar gz tgz bz2 xz zst',
  database: 'db sqlite sqlite3 realm',
}
const KIND_OF_EXTENSION = new Map(
  Object.entries(EXTENSIONS).flatMap(([kind, list]) =>
    list.split(' ').map((extension) => [extension, kind as FileVisualKind] as const),
  ),
)

/**
 * Matched against the whole name before its extension is looked at: cmakelists.txt would otherwise
 * count as text because of its ending.
 */
const CODE_NAMES = new Set(
  'dockerfile makefile gemfile rakefile procfile vagrantfile jenkinsfile cmakelists.txt .gitignore .gitattributes .npmrc .editorconfig .env'.split(
    ' ',
  ),
)
const TEXT_NAMES = new Set(['readme', 'license', 'licence', 'changelog', 'notice'])

/** The first that fits decides. */
const KIND_OF_MIME_TYPE: [RegExp, FileVisualKind][] = [
  [/^image\//, 'image'],
  [/^audio\//, 'audio'],
  [/^video\//, 'video'],
  [/^application\/pdf$/, 'pdf'],
  [/spreadsheet|excel|opendocument.spreadsheet|^text\/csv$|^text\/tab-separated-values$/, 'sheet'],
  [/presentation|powerpoint/, 'slide'],
  [/wordprocessing|msword|opendocument.text|^application\/rtf$/, 'document'],
  [/^application\/(json|xml|javascript)$|^text\/(javascript|html|css)$/, 'code'],
  [/^application\/(zip|gzip|x-tar|x-7z-compressed|vnd.rar|x-rar-compressed)$/, 'archive'],
  [/^application\/(vnd\.sqlite3|x-sqlite3)$/, 'database'],
  [/^text\//, 'text'],
]

/** What a file looks like to its reader: by its name, else by its type. */
export function getFileVisualKind({ name, mimeType = '' }: { name: string; mimeType?: string }): FileVisualKind {
  // Both kinds of slash part a path, so src\Makefile yields makefile on any platform.
  const base = (name.split(/[/\\]/).at(-1) ?? '').toLowerCase()
  if (CODE_NAMES.has(base) || base.startsWith('.env.')) return 'code'
  if (TEXT_NAMES.has(base)) return 'text'
  // Only what follows the last dot counts: backup.tar.gz is looked up as gz. A name without a dot
  // skips the lookup, so a file called just "zip" is not taken for an archive.
  const byExtension = base.includes('.') && KIND_OF_EXTENSION.get(base.slice(base.lastIndexOf('.') + 1))
  if (byExtension) return byExtension
  // Parameters are cut off, since several patterns are anchored at the end: "text/csv;
  // charset=utf-8" becomes "text/csv" and can match.
  const type = (mimeType.split(';')[0] ?? '').trim().toLowerCase()
  if (!type) return 'file'
  return KIND_OF_MIME_TYPE.find(([pattern]) => pattern.test(type))?.[1] ?? 'file'
}
