import { sharedFileName } from '@/incoming-shares/share-files'
import { type TakenFile, type TakenShare, takenShares } from '@/incoming-shares/taken-shares'
import { extractRemoteFileExt } from '@/labels/remote-file-names'
import { categorizeMobileAttachment } from '../../outbox/attachments/attachment-kinds'
import { resolvePastedImageAsset, withJpegName } from './image-attachments'
import { removeTemporaryFiles } from './temporary-files'
import type { AttachmentUploadCandidate } from './uploads/upload-candidate'

/** Pictures that only some devices can show: they travel as JPEG. */
const CONVERTED = ['', '.heic', '.heif', '.tif', '.tiff', '.bmp']

/** What goes up of a share, in its order, and the files that have no name to go under. */
export function selectIncomingShareUploadCandidates({ id, files }: Pick<TakenShare, 'id' | 'files'>) {
  const candidates: AttachmentUploadCandidate[] = []
  const rejected: TakenFile[] = []
  for (const file of files) {
    const name = sharedFileName(file.value)
    if (name) candidates.push(candidateOf(id, file, name))
    else rejected.push(file)
  }
  return { candidates, rejected }
}

function candidateOf(batchId: string, file: TakenFile, name: string): AttachmentUploadCandidate {
  const { value: uri, index, mimeType, shareType } = file
  const place = { batchId, index }
  const category = categorizeMobileAttachment(name)
  const isConverted =
    category === 'file' && shareType === 'image' && CONVERTED.includes(extractRemoteFileExt(name).toLowerCase())
  const resolve = async () => {
    const picture = await resolvePastedImageAsset(uri, index)
    return {
      ...{ uri: picture.uri, mimeType: picture.mimeType, name: withJpegName(name) },
      ...{ size: 0, skipPreprocess: true },
    }
  }
  return {
    ...{ kind: isConverted || category === 'image' ? 'image' : 'file', uri, name, size: 0 },
    ...(mimeType && { mimeType }),
    ...(isConverted && { resolve }),
    incomingShareOrder: place,
    onAbandoned: () => takenShares.forgetFile(place),
    // The shared copy stays until the others of its share are up, too: should the app end, all of them come back.
    async cleanupLocalUris(uris) {
      if (uris.includes(uri)) takenShares.noteUploaded(place)
      await removeTemporaryFiles(uris.filter((made) => made !== uri))
    },
  }
}
