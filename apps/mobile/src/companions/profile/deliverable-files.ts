/** A file that a companion's work has brought about. */
interface BotFile {
  path: string
  name?: string
  /** Marked as a result by whoever made it. */
  artifact?: boolean
}

const SUPPORTING_FOLDERS = new Set('.preview .previews .tmp _preview _previews preview previews temp tmp'.split(' '))
const PAGES = new Set(['htm', 'html', 'xhtml'])
/** Pages that only hold other files together. */
const PLAIN_PAGES = new Set(['index.htm', 'index.html', 'index.xhtml', 'preview.html'])
const DELIVERABLE = new Set(
  (
    'avif bmp gif heic heif ico jpeg jpg png svg tif tiff webp csv doc docx epub glb gltf key m4a mov mp3 mp4 ' +
    'numbers ods odp odt pages pdf ppt pptx rtf stl tsv wav webm xls xlsx zip'
  ).split(' '),
)

const segmentsOf = (path: string): string[] =>
  path
    .toLowerCase()
    .split(/[\\/]/)
    .filter((segment) => segment !== '')
const nameOf = ({ name, path }: BotFile): string => (name ?? segmentsOf(path).at(-1) ?? '').toLowerCase()

function deliverableFileExtension(file: BotFile): string {
  return /\.([^.]+)$/.exec(nameOf(file))?.[1] ?? ''
}

/** Lies in a folder of previews or leftovers somewhere below the root. */
function isBotSupportingFile({ path }: BotFile, root = ''): boolean {
  const segments = segmentsOf(path)
  const above = segmentsOf(root)
  const isBelow = above.every((segment, at) => segments[at] === segment)
  return segments.slice(isBelow ? above.length : 0, -1).some((folder) => SUPPORTING_FOLDERS.has(folder))
}

/** Worth showing to people, unlike what was only needed on the way. */
export function isBotDeliverableFile(file: BotFile, root?: string): boolean {
  if (file.artifact) return true
  if (isBotSupportingFile(file, root)) return false
  const extension = deliverableFileExtension(file)
  return PAGES.has(extension) ? !PLAIN_PAGES.has(nameOf(file)) : DELIVERABLE.has(extension)
}
