import { useCallback } from 'react'
import { LruCache } from '@/lib/lru-cache'
import type { FileSource } from '../../transfers/file-source'
import type { FileText } from '../../transfers/read-file-text'
import { useLoaded } from '../use-loaded'

/** Texts that were read lately: they are shown while the computer is asked for the present ones. */
const texts = new LruCache<string, Extract<FileText, { ok: true }>>({ maxEntries: 15 })
export const forgetFileTexts = (): void => texts.clear()

/** The text of a file, read each time that it is opened. */
export function useFileText(file: FileSource, isWanted: boolean) {
  const read = useCallback(
    async (signal: AbortSignal) => {
      const text = await file.readText(signal)
      if (!file.key) return text
      if (text.ok) texts.set(file.key, text)
      else texts.delete(file.key)
      return text
    },
    [file],
  )
  const { value, error, retry } = useLoaded(isWanted, read)
  return { text: value ?? (file.key ? (texts.get(file.key) ?? null) : null), error, retry }
}
