/*
 * Sorts attachments into five categories by file name and gives the MIME type that fits. The image
 * and office tables serve both steps: their keys decide the category, their values are the types.
 * What no table knows becomes 'file' and goes out as plain bytes.
 */
import { extractRemoteFileExt } from '@/labels/remote-file-names'

export type AttachmentCategory = 'image' | 'pdf' | 'office' | 'text' | 'file'

const IMAGES: Record<string, string> = {
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
}
const OPEN_XML = 'application/vnd.openxmlformats-officedocument'
const OFFICE: Record<string, string> = {
  '.docx': `${OPEN_XML}.wordprocessingml.document`,
  '.xlsx': `${OPEN_XML}.spreadsheetml.sheet`,
  '.pptx': `${OPEN_XML}.presentationml.presentation`,
  '.doc': 'application/msword',
  '.xls': 'application/vnd.ms-excel',
  '.ppt': 'application/vnd.ms-powerpoint',
}
/**
 * Entries are lower case with a leading dot and must match exactly, as
 * `categorizeMobileAttachment` does not change the extension it gets. Two-part entries such as
 * '.csproj.user' match only if the whole ending was extracted.
 */
const TEXTS = new Set(
  (
    '.txt .md .mdx .markdown .log .rst .csv .tsv .json .jsonc .json5 .jsonl .yaml .yml .toml .ini .cfg .conf .env .xml ' +
    '.html .htm .css .scss .sass .less .js .jsx .mjs .cjs .ts .tsx .vue .svelte .py .rb .go .rs .java .kt .kts .swift ' +
    '.c .h .cc .cpp .cxx .hpp .cs .php .dart .lua .r .pl .scala .sh .bash .zsh .fish .ps1 .bat .sql .graphql .gql ' +
    '.proto .diff .patch .tex .gradle .properties .gitignore .dockerignore .editorconfig .env.example .env.local ' +
    '.env.development .env.production .csproj .csproj.user .fsproj.user .vbproj.user'
  ).split(' '),
)
/**
 * Consulted only for names without an extension, and compared in lower case, so 'Makefile' counts
 * as text.
 */
const TEXT_NAMES = new Set([
  'dockerfile',
  'makefile',
  'readme',
  'license',
  'changelog',
  'gemfile',
  'procfile',
  'justfile',
])

export function categorizeMobileAttachment(name: string): AttachmentCategory {
  const extension = extractRemoteFileExt(name)
  if (extension === '') return TEXT_NAMES.has(name.toLowerCase()) ? 'text' : 'file'
  if (extension in IMAGES) return 'image'
  if (extension === '.pdf') return 'pdf'
  if (extension in OFFICE) return 'office'
  return TEXTS.has(extension) ? 'text' : 'file'
}

const ANY = 'application/octet-stream'

/**
 * The extension is looked up only within the given category: '.png' as 'office' gives the general
 * type, not an image type. All text goes out as text/plain, even '.html' or '.json'.
 */
export function mimeTypeForMobileAttachment(extension: string, category: AttachmentCategory): string {
  const known = extension.toLowerCase()
  switch (category) {
    case 'image':
      return IMAGES[known] ?? ANY
    case 'office':
      return OFFICE[known] ?? ANY
    case 'pdf':
      return 'application/pdf'
    case 'text':
      return 'text/plain'
    case 'file':
      return ANY
  }
}

/** The storage signs a type: the upload must name the same one as the request for its address. */
export const effectiveUploadMimeType = (mimeType?: string | null): string => mimeType?.trim() || ANY
