import { createFilePreviews } from './file-previews'
import { createKeptTexts } from './kept-texts'

const MAX_FILE_BYTES = 98_304
const LENGTH = 2_000

const kept = createKeptTexts('zqt.fileBrowserSnippet.v2', 240)

/** The first lines of texts. */
export const documentSnippets = createFilePreviews({
  maxEntries: 300,
  readKept: kept.read,
  async fetch({ transport, folder, item }, key) {
    if (item.sizeBytes > MAX_FILE_BYTES) return null
    // What a sign-out clears is there from the start: it must not bring along what unpacks texts.
    const { readFileText } = await import('../transfers/read-file-text')
    const answer = await readFileText(transport, folder.workdir, item.relPath)
    if (!answer.ok) return null
    const snippet = answer.text.slice(0, LENGTH)
    kept.write(key, snippet)
    return snippet
  },
})

export function clearDocumentSnippets(): Promise<void> {
  documentSnippets.clear()
  return kept.clear()
}
