import { basenameRemotePath } from 'tamber-shared/remote-path'

/** The title of a session that has none of its own yet. */
export const DEFAULT_DRAFT_SESSION_TITLE = 'New Tamber'
export const AUTO_TITLE_MAX_CHARS = 40

export const isDefaultDraftSessionTitle = (title: unknown): boolean => title === DEFAULT_DRAFT_SESSION_TITLE

/** People never see the default title itself. */
export const projectDraftSessionTitle = (title: string | null | undefined, replacement?: string): string =>
  (isDefaultDraftSessionTitle(title) && replacement) || (title ?? '')

/** The beginning of a message as a title. */
export function normalizeAutoTitle(text: string): string {
  const characters = [...text.replace(/\s+/g, ' ').trim()]
  return characters.slice(0, AUTO_TITLE_MAX_CHARS).join('').trimEnd()
}

/** What a session that is being created is called until its computer names it; empty when nothing gives a name. */
export function deriveOptimisticSessionTitle(message: {
  text?: string
  fileNames?: readonly string[]
  firstFileIsImage?: boolean
  imageLabel?: string
  fileLabel?: string
}): string {
  const { text = '', fileNames = [], firstFileIsImage, imageLabel = '', fileLabel = '' } = message
  const candidates = [
    text,
    ...fileNames.map(basenameRemotePath),
    firstFileIsImage ? imageLabel : '',
    fileNames.length > 0 ? fileLabel : '',
  ]
  return candidates.map(normalizeAutoTitle).find(Boolean) ?? ''
}
