/*
 * Binds the stream download to Node's `files`, giving `downloadToFile` for Node.
 */
import { files } from './files.node'
import { createStreamDownload } from './stream-download'

export const downloadToFile = createStreamDownload(files)
