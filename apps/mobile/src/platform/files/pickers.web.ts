/*
 * Picks files in the browser through a hidden file input that lives for one choice. The three
 * exported pickers differ only in the request they give to `choose`, and chosen files come back
 * under `blob:` addresses.
 */
import type { PhotoPickOptions, PickedFile, PickResult } from './pickers-types'

interface Request {
  accept: string
  limit?: number
  camera?: boolean
}

function choose({ accept, limit = 1, camera }: Request): Promise<PickResult> {
  const input = document.createElement('input')
  input.type = 'file'
  input.accept = accept
  input.multiple = limit > 1
  // A phone's browser opens its camera for this; elsewhere the user chooses a file.
  if (camera) input.setAttribute('capture', 'environment')
  input.hidden = true
  document.body.append(input)
  return new Promise<PickResult>((resolve) => {
    input.addEventListener('cancel', () => resolve({ outcome: 'cancelled' }))
    input.addEventListener('change', () => {
      // The input knows only one or many, so the limit is applied here: five files chosen with a
      // limit of 3 leave the first three.
      const chosen = [...(input.files ?? [])].slice(0, limit)
      resolve(chosen.length > 0 ? { outcome: 'picked', files: chosen.map(readFile) } : { outcome: 'cancelled' })
    })
    // Both listeners stand before the dialog opens.
    input.click()
  }).finally(() => input.remove())
}

function readFile(file: File): PickedFile {
  // The address holds on to the file until it is revoked, which `files.remove` does for `blob:`
  // paths.
  return { uri: URL.createObjectURL(file), name: file.name, size: file.size, mimeType: file.type || null }
}

export function pickPhotos({ limit, videos }: PhotoPickOptions = {}): Promise<PickResult> {
  return choose({ accept: videos ? 'image/*,video/*' : 'image/*', limit })
}

export function takePhoto(): Promise<PickResult> {
  return choose({ accept: 'image/*', camera: true })
}

export function pickDocuments(): Promise<PickResult> {
  return choose({ accept: '' })
}
