import { basenameRemotePath } from 'tamber-shared/remote-path'
import { extractRemoteFileExt } from '@/labels/remote-file-names'
import { getFileVisualKind } from '@/ui/pictures/file-visual-kind'

/** Which viewer shows a file. */
export type AttachmentPreviewKind =
  'diagram' | 'image' | 'video' | 'audio' | 'pdf' | 'model' | 'html' | 'markdown' | 'text' | 'file'

const EXTENSIONS: Partial<Record<AttachmentPreviewKind, string>> = {
  diagram: '.drawio .dio .mmd .mermaid',
  image: '.png .jpg .jpeg .gif .webp .svg .avif .bmp .ico .heic .heif',
  video: '.mp4 .m4v .mov .webm .ogv .mkv',
  audio: '.mp3 .m4a .wav .ogg .oga .aac .flac .opus',
  pdf: '.pdf',
  model: '.glb .gltf',
  html: '.html .htm',
  markdown: '.md .mdx .markdown',
}
const KIND_OF_EXTENSION = new Map(
  Object.entries(EXTENSIONS).flatMap(([kind, list]) =>
    list.split(' ').map((extension) => [extension, kind as AttachmentPreviewKind] as const),
  ),
)
/** Nothing here draws them, and none of them is text. */
const CLOSED_KINDS = ['archive', 'database', 'document', 'slide']
const CLOSED_SHEETS = /^\.(?:xls\w?|ods|numbers)$/

/** By the name, else by the type. What neither knows is tried as text: the computer says when it is none. */
export function attachmentPreviewKind(name: string, mimeType = ''): AttachmentPreviewKind {
  const base = basenameRemotePath(name).trim().toLowerCase()
  if (base.endsWith('.drawio.svg')) return 'diagram'
  const extension = extractRemoteFileExt(base)
  const known = KIND_OF_EXTENSION.get(extension)
  if (known) return known
  const [family] = mimeType.split('/')
  if (!extension && (family === 'image' || family === 'video' || family === 'audio')) return family
  if (!extension && mimeType === 'application/pdf') return 'pdf'
  return CLOSED_KINDS.includes(getFileVisualKind({ name: base })) || CLOSED_SHEETS.test(extension) ? 'file' : 'text'
}
