/*
 * Decides from a file's name what kind of preview it can have, and puts sizes, preview states and
 * read failures into words for the user. The kind is judged from the name alone, without looking
 * at the content. The status text builds on the other parts: it takes the kind first and then the
 * state of the reading, with sizes written by the shared formatter. The wording comes from the
 * translations, apart from messages that a state already carries and errors that are worded
 * elsewhere.
 */
import { basenameRemotePath } from 'tamber-shared/remote-path'
import { i18n } from '@/i18n/i18n'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { extractRemoteFileExt } from '@/labels/remote-file-names'

/** What the phone can do with a file of the computer. */
export type RemoteFilePreviewKind = 'text' | 'pdf' | 'drawio' | 'office' | 'binary' | 'unknown'

/**
 * The lists below span several lines, so any run of white space separates words. Trimming keeps
 * the line break at the start from adding an empty word.
 */
const words = (text: string) => new Set(text.trim().split(/\s+/))
const TEXT_EXTENSIONS = words(`
  .mmd .mermaid .js .ts .tsx .jsx .mjs .cjs .py .go .rs .java .c .cpp .cc .cxx .h .hpp .hh .cs .rb .php .swift .kt .kts
  .scala .groovy .coffee .lua .dart .r .pl .pm .ex .exs .elm .clj .cljs .cljc .fs .fsi .fsx .ml .mli .hs .erl .hrl .zig
  .nim .vim .applescript .sh .bash .zsh .fish .ps1 .psm1 .bat .cmd .html .htm .xhtml .css .scss .sass .less .styl .vue
  .svelte .astro .svg .json .json5 .jsonc .jsonl .ndjson .geojson .yaml .yml .xml .toml .ini .conf .cfg .properties
  .plist .tf .tfvars .hcl .gradle .cmake .mk .mak .lock .csv .tsv .md .markdown .mdx .rst .tex .bib .cls .sty .adoc
  .asciidoc .org .txt .text .log .diff .patch .srt .vtt .po .pot .sln .csproj .vbproj .fsproj .gemspec .podspec .cabal
  .vbhtml .vb .csx .cake .linq .props .targets .slnx .slnf .config .resx .settings .manifest .nuspec .runsettings
  .globalconfig .http .rest .xaml .axaml .resw .rdlc .rdl .pubxml .ruleset .dotsettings .testsettings .filters .gql
  .graphqls .psd1 .ps1xml .psql .bicep .fbs .thrift .capnp .avsc .csproj.user .fsproj.user .vbproj.user .razor .cshtml
  .sql .graphql .proto .dockerfile .rss .atom .gitignore .gitattributes .gitconfig .gitmodules .gitkeep .dockerignore
  .eslintignore .prettierignore .npmignore .editorconfig .env .env.local .env.development .env.production .env.example
  .prettierrc .eslintrc .babelrc .npmrc .yarnrc .stylelintrc .huskyrc .lintstagedrc .browserslistrc .nvmrc
  .node-version .python-version .ruby-version .tool-versions`)
/**
 * Looked up only for names without an extension, and in lower case, so "Dockerfile" matches and
 * entries here must be lower case too.
 */
const TEXT_NAMES = words('dockerfile makefile gemfile rakefile procfile vagrantfile jenkinsfile cmakelists')
const OFFICE_EXTENSIONS = words('.doc .docx .xls .xlsx .ppt .pptx')

/**
 * The extension "binary" is given to whatever has a dot but is on no list, and "unknown" to a name
 * without a dot, such as "README".
 */
export function remoteFilePreviewKind(path: string): RemoteFilePreviewKind {
  const name = basenameRemotePath(path).trim().toLowerCase()
  if (!name) return 'unknown'
  // Must come before the text check: "diagram.drawio.svg" ends in .svg, which is on the text list,
  // and would otherwise be shown as source.
  if (/\.(?:drawio|drawio\.svg|dio)$/.test(name)) return 'drawio'
  const extension = extractRemoteFileExt(name)
  if (extension ? TEXT_EXTENSIONS.has(extension) : TEXT_NAMES.has(name)) return 'text'
  if (extension === '.pdf') return 'pdf'
  if (OFFICE_EXTENSIONS.has(extension)) return 'office'
  return name.includes('.') ? 'binary' : 'unknown'
}

const UNITS = ['B', 'KB', 'MB', 'GB'] as const

/**
 * Gives an empty string for zero, negative numbers and anything that is not a finite number, so
 * callers can leave the size out by a simple truth test.
 */
export function formatByteSize(bytes: unknown): string {
  if (typeof bytes !== 'number' || !Number.isFinite(bytes) || bytes <= 0) return ''
  let value = Math.round(bytes)
  for (const unit of UNITS) {
    const text = unit === 'B' ? String(value) : value.toFixed(1)
    // The rounded text is compared, not the value itself. 1,048,575 bytes are 1023.999 KB, which
    // rounds to "1024.0", so the loop goes on and returns "1.0 MB".
    if (Number(text) < 1024 || unit === 'GB') return `${text} ${unit}`
    value /= 1024
  }
  return ''
}

export interface TextFileRead {
  success: boolean
  data?: string
  size?: number
  limitMb?: number
  reason?: string
  error?: string
}
/**
 * The data and the message exist only in the states that have them, so the status must be checked
 * before either is read.
 */
export type TextPreviewState =
  | { status: 'idle' | 'loading' }
  | { status: 'ready'; data: string; size?: number }
  | { status: 'unavailable'; message: string }

const text = (key: string, values?: Record<string, unknown>) => i18n.t(`files.presentation.preview.${key}`, values)

/**
 * The first obstacle wins: a kind that is not text is named even if it could be read, and a file
 * that cannot be read hides whatever state is left from before.
 */
export function textPreviewStatusText(
  state: TextPreviewState,
  canRead: boolean,
  kind: RemoteFilePreviewKind = 'text',
): string {
  if (kind !== 'text') return text(`nonText.${kind}`)
  if (!canRead) return text('pathOnly')
  if (state.status === 'ready') return text('ready', { size: formatByteSize(state.size) })
  return state.status === 'unavailable' ? state.message : text(state.status)
}

/**
 * A known reason decides the wording and the error text is then ignored. The error counts only for
 * a missing or unfamiliar reason, and with neither the general message is used.
 */
export function describeTextPreviewFailure({ reason, error, size, limitMb }: Omit<TextFileRead, 'success'>): string {
  switch (reason) {
    case 'oversize':
      return text('failure.oversize', { limit: limitMb ? `${limitMb} MB` : '', size: formatByteSize(size) })
    case 'forbidden':
      return text('failure.forbidden')
    case 'not_found':
      return text('failure.notFound')
    case 'read_failed':
      return text('failure.readFailed')
    default:
      return error ? humanizeRemoteError(error) : text('failure.default')
  }
}
