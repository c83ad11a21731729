import { contentOfFile } from './files.web'
import type { ShareFileOptions } from './share-sheet-types'

/** Not every browser has a share sheet: there the file is saved instead. */
export async function shareFile(path: string, { mimeType, title }: ShareFileOptions = {}): Promise<void> {
  const name = decodeURIComponent(path.slice(path.lastIndexOf('/') + 1))
  const file = new File([await contentOfFile(path)], name, { type: mimeType })
  const data: ShareData = { files: [file], title }
  if ('share' in navigator && navigator.canShare(data)) {
    const failure = await navigator.share(data).then(
      () => null,
      (error) => (error instanceof DOMException ? error.name : Promise.reject(error)),
    )
    // The user closed the sheet.
    if (failure === null || failure === 'AbortError') return
    // It opens only soon after a press: what took longer to make is saved.
    if (failure !== 'NotAllowedError') throw new Error(failure)
  }
  const link = document.createElement('a')
  link.href = URL.createObjectURL(file)
  link.download = name
  link.click()
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000)
}
