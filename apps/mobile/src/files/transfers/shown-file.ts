import { createStore } from '@/lib/store'
import type { FileSource } from './file-source'

/** The file that lies over the app. */
export const shownFile = createStore<{ file: FileSource; mimeType?: string } | null>(null)

/** Opens a file that came with a message or waits to go with one, in the viewer for its kind. */
export const showFile = (file: FileSource, mimeType?: string): void => shownFile.set({ file, mimeType })
