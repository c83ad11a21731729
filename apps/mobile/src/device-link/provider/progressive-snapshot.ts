/** Commits the value only while its connection is the present one; the reader gets it either way. */
export async function runConnectionScopedSessionMetadataRead<Value>(
  read: () => Promise<Value>,
  isCurrent: () => boolean,
  commit: (value: Value) => void,
): Promise<Value> {
  const value = await read()
  if (isCurrent()) commit(value)
  return value
}

/** All values in order, or, once every read has ended, the first failure in that order. */
export async function waitForIndependentSnapshotReads<Reads extends readonly unknown[]>(
  reads: readonly [...{ [At in keyof Reads]: Promise<Reads[At]> }],
): Promise<Reads> {
  const outcomes = await Promise.allSettled(reads)
  return outcomes.map((outcome) => {
    if (outcome.status === 'rejected') throw outcome.reason
    return outcome.value
  }) as unknown as Reads
}

export const runIndependentSnapshotReads = <Item, Result>(
  items: readonly Item[],
  read: (item: Item) => Promise<Result>,
): Promise<Result[]> => Promise.all(items.map((item) => read(item)))

/** Shows messages as soon as they are there; `eager` does not wait for the session's record to ask for them. */
export async function readProgressiveMessageWindow<Metadata, History>(options: {
  readMetadata: () => Promise<Metadata>
  readMessages: () => Promise<History>
  eager: boolean
  isCurrent: () => boolean
  shouldReadMessages: (metadata: Metadata) => boolean
  commitMessages: (history: History) => void
}): Promise<{ metadata: Metadata; history: History | null }> {
  const { readMetadata, readMessages, eager, isCurrent, shouldReadMessages, commitMessages } = options
  const metadataRead = readMetadata()
  const readWindow = () => runConnectionScopedSessionMetadataRead(readMessages, isCurrent, commitMessages)
  const historyRead: Promise<History | null> = eager
    ? readWindow()
    : metadataRead.then((metadata) => (isCurrent() && shouldReadMessages(metadata) ? readWindow() : null))
  const [metadata, history] = await waitForIndependentSnapshotReads<[Metadata, History | null]>([
    metadataRead,
    historyRead,
  ])
  return { metadata, history }
}

export type SettledSnapshot<Value> = { status: 'fulfilled'; value: Value } | { status: 'rejected'; reason: unknown }

export async function settleProgressiveSnapshot<Value, Applied>(
  read: () => Promise<Value>,
  apply: (value: Value) => Applied,
): Promise<SettledSnapshot<Applied>> {
  try {
    return { status: 'fulfilled', value: apply(await read()) }
  } catch (reason) {
    return { status: 'rejected', reason }
  }
}

export type SnapshotOutcome = 'applied' | 'superseded' | 'failed'

/** `apply` answers whether the value was taken. */
export async function settleMeasuredSnapshot<Value>(
  read: () => Promise<Value>,
  apply: (value: Value) => boolean,
  record: (outcome: SnapshotOutcome) => void,
): Promise<SettledSnapshot<boolean>> {
  const settled = await settleProgressiveSnapshot(read, apply)
  record(settled.status === 'rejected' ? 'failed' : settled.value ? 'applied' : 'superseded')
  return settled
}
