import { files } from '@/platform/files/files'

const isTemporary = (uri: string) => uri.startsWith('blob:') || uri.startsWith(files.cacheDirectory)

/** Deletes what pickers and conversions left for us; never a file that the user keeps elsewhere. */
export async function removeTemporaryFiles(uris: readonly string[]): Promise<void> {
  await Promise.allSettled(uris.filter(isTemporary).map((uri) => files.remove(uri)))
}
