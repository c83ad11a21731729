import type { ResumeDownload } from './resumable-download-types'

/** A browser downloads packages by itself. */
export const resumeDownload: ResumeDownload = () => Promise.reject(new Error('Not available in a browser'))
