/*
 * Provides the two searches of the file browser as hooks that share one mechanism for asking and
 * answering. Each hook turns its input into a question string, or null when there is nothing to
 * ask, and a change of that string is what starts a request. Name search loads an index of the
 * folder once and filters it on the phone, while content search sends every new query to the
 * computer after a pause in typing. Answers from the computer are checked field by field before
 * the screen gets them.
 */
import { useEffect, useMemo, useState } from 'react'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { CodedError } from '@/lib/coded-error'
import { asRecord, readFitting, readInteger, readName, readNumber, readText } from '@/lib/read-record'
import { type AllFilesIndex, loadAllFilesIndex } from '../all-files-index'
import type { BrowsedFolder } from '../browsed-folder'
import { type FileNameMatch, filterFileNameMatches } from '../file-browser-items'

const TYPING_MS = 450
const MOST_MATCHES = 200
export const MIN_CONTENT_QUERY = 2

export interface FileContentMatch {
  relPath: string
  lineNumber: number
  lineText: string
}
interface ContentSearch {
  matches: FileContentMatch[]
  totalMatches: number
  totalFiles: number
  truncated: boolean
}

/** The outcome for exactly this question; what came for an earlier one is never shown under it. */
function useAnswer<Answer>(question: string | null, delayMs: number, ask: () => Promise<Answer>) {
  // The outcome is kept together with its question, so that a render can tell whether it still
  // applies.
  const [answered, setAnswered] = useState<{ question: string; answer?: Answer; error?: unknown } | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the question holds all that the answer depends on
  useEffect(() => {
    if (question === null) return
    // A request that has gone out is not cancelled. The cleanup stops the timer if it is still
    // waiting, and this flag drops an answer that arrives after the question has changed.
    let isWanted = true
    const timer = setTimeout(() => {
      ask().then(
        (answer) => isWanted && setAnswered({ question, answer }),
        (error) => isWanted && setAnswered({ question, error }),
      )
    }, delayMs)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [question])
  // Compared while rendering, not in the effect: the very first render with a new question already
  // counts as loading and shows nothing of the old answer.
  const current = answered?.question === question ? answered : null
  return { answer: current?.answer, error: current?.error, isLoading: question !== null && !current }
}

/** Searches the names of all files below the folder. */
export function useNameSearch(transport: MobileTamberTransport, folder: BrowsedFolder, query: string, isOn: boolean) {
  // The query is left out on purpose of this string: typing then only filters the index that is
  // already here and asks the computer nothing.
  const question = isOn ? JSON.stringify(folder) : null
  const { answer, error, isLoading } = useAnswer<AllFilesIndex>(question, 0, () => loadAllFilesIndex(transport, folder))
  const matches = useMemo<FileNameMatch[]>(
    () => (answer ? filterFileNameMatches(answer.files, query) : []),
    [answer, query],
  )
  return { matches, error, isLoading, isIncomplete: answer?.truncated === true }
}

/** Searches in the files, once the user has stopped typing. */
export function useContentSearch(
  transport: MobileTamberTransport,
  folder: BrowsedFolder,
  query: string,
  isOn: boolean,
) {
  const { openLink } = useDeviceLinkOperations()
  const wanted = query.trim()
  // Built from the trimmed query, so a space typed at the end neither restarts the wait nor asks
  // again.
  const question = isOn && wanted.length >= MIN_CONTENT_QUERY ? JSON.stringify([folder, wanted]) : null
  return useAnswer<ContentSearch>(question, TYPING_MS, () =>
    withTransientRemoteRetry(async () => {
      // Opened within the retried function, so that each new attempt opens the link again before
      // it searches.
      await openLink(folder.deviceId)
      const options = { maxMatches: MOST_MATCHES }
      return readContentSearch(await transport.fileBrowser.searchCollect(folder.workdir, wanted, options))
    }),
  )
}

function readContentSearch(answer: Record<string, unknown>): ContentSearch {
  if (answer.ok === false) throw new CodedError(readText(answer.code) ?? 'READ_FAILED')
  const matches = readFitting(answer.matches, (value): FileContentMatch | null => {
    const match = asRecord(value)
    const relPath = readName(match?.relPath)
    const lineNumber = readInteger(match?.lineNumber, 1)
    const lineText = readText(match?.lineText)
    // Line numbers start at 1, so a plain truth test is enough for them. The text is compared with
    // null instead, because an empty line is still a valid match.
    return relPath && lineNumber && lineText !== null ? { relPath, lineNumber, lineText } : null
  })
  // A total that is not a number falls back to what can be counted here: three matches in two
  // files give 3 and 2.
  const count = (value: unknown, known: number) => readNumber(value) ?? known
  return {
    matches,
    totalMatches: count(answer.totalMatches, matches.length),
    totalFiles: count(answer.totalFiles, new Set(matches.map(({ relPath }) => relPath)).size),
    truncated: answer.truncated === true,
  }
}
