/*
 * Binds the stream download to the browser's `files`, giving `downloadToFile` for the web.
 */
import { files } from './files.web'
import { createStreamDownload } from './stream-download'

export const downloadToFile = createStreamDownload(files)
