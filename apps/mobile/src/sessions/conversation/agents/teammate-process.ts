import { isAfterPause } from 'tamber-shared/history/work-runs'

type Time = number | null

/** How a companion's timeline is read. */
export interface TeammateProcessOptions<Item> {
  /** Any list, even an empty one, makes the item part of the journal. */
  children(item: Item): readonly Item[] | undefined
  isProgress(item: Item): boolean
  isRecovery(item: Item): boolean
  start(item: Item): Time
  end(item: Item): Time
  streaming(item: Item): boolean
  create(items: Item[], key: string, isStreaming: boolean, start: Time, end: Time): Item
}

/** Puts what a companion did between two things it said into one journal. */
export function groupTeammateProcess<Item extends { key: string }>(
  items: readonly Item[],
  options: TeammateProcessOptions<Item>,
): Item[] {
  const output: Item[] = []
  let run: Item[] = []
  let endSoFar: Time = null
  let anchorKey: string | null = null
  const closeRun = () => {
    const [first] = run
    if (!first) return
    const known = (times: Time[]) => times.filter((time) => time !== null)
    const starts = known(run.map(options.start))
    const ends = known(run.map(options.end))
    output.push(
      options.create(
        run,
        `work-journal-${anchorKey ?? bareKey(first.key)}`,
        run.some(options.streaming),
        starts.length > 0 ? Math.min(...starts) : null,
        ends.length > 0 ? Math.max(...ends) : null,
      ),
    )
    run = []
  }
  for (const item of items) {
    if (isAfterPause(options.start(item), endSoFar)) {
      closeRun()
      anchorKey = null
    }
    if (options.children(item) || options.isProgress(item) || options.isRecovery(item)) run.push(item)
    else {
      closeRun()
      output.push(item)
      anchorKey = item.key
    }
    const end = options.end(item)
    if (end !== null) endSoFar = Math.max(end, endSoFar ?? end)
  }
  closeRun()
  return output
}

/** The same for an item before and after its work was folded. */
const bareKey = (key: string) => key.replace(/^work-(?:summary-)?/, '').replace(/^(?:msg|thinking|tools)-/, '')
