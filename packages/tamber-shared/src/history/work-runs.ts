/** A pause longer than this ends a turn, a run of tools and a journal, and may mean that messages are missing. */
export const HISTORY_GAP_SPLIT_MS = 1_800_000

type Time = number | null

/** How to tell the items of a conversation apart, and how to put several of them into one. */
export interface WorkRunOptions<Item> {
  /** A message of the user that ends the turn before it. */
  isUserBoundary(item: Item): boolean
  /** One that only tells the agent to go on. */
  isContinuationBoundary?(item: Item): boolean
  isAnswer(item: Item): boolean
  /** An answer that completes the agent's turn. */
  isSealedAnswer(item: Item): boolean
  /** Whether an answer right before another one belongs to it. */
  canPrependToAnswer?(item: Item): boolean
  isCompactBoundary(item: Item): boolean
  isActivity(item: Item): boolean
  /** May go out of sight once the turn is answered. */
  isArchivable(item: Item): boolean
  /** False: work that shows up late, after the answer, stays there. */
  foldAnswerTail?: boolean
  startTimestamp(item: Item): Time
  endTimestamp(item: Item): Time
  /** From when on the work after an item counts. */
  boundaryTimestamp(item: Item): Time
  userBoundaryEnd(item: Item, endSoFar: Time): Time
  createGroup(items: Item[], next: Item | undefined, isStreaming: boolean, boundary: Time): Item
  createCompletedGroup(items: Item[], next: Item | undefined, boundary: Time): Item
  /** How anything else than work shows while the agent is at it. */
  activeStandalone?(item: Item, isStreaming: boolean): Item
}

export const isAfterPause = (start: Time, endSoFar: Time): boolean =>
  start !== null && endSoFar !== null && start - endSoFar > HISTORY_GAP_SPLIT_MS

/** Folds a list into turns: what the user said, the agent's work in groups, and its answers. */
export function groupWorkRuns<Item>(
  items: readonly Item[],
  isSessionStreaming: boolean,
  options: WorkRunOptions<Item>,
): Item[] {
  const output: Item[] = []
  let turn: Item[] = []
  let turnStart: Time = null
  let endSoFar: Time = null
  const closeTurn = (continuationFollows: boolean) => {
    if (turn.length > 0)
      output.push(
        ...(groupAnsweredTurn(turn, turnStart, options, continuationFollows) ??
          groupActivityRuns(turn, turnStart, false, options)),
      )
    turn = []
  }
  for (const item of items) {
    const start = options.startTimestamp(item)
    if (isAfterPause(start, endSoFar)) {
      closeTurn(false)
      turnStart = null
    }
    if (options.isUserBoundary(item)) {
      closeTurn(options.isContinuationBoundary?.(item) === true)
      output.push(item)
      endSoFar = options.userBoundaryEnd(item, endSoFar)
      turnStart = start
      continue
    }
    turn.push(item)
    const end = options.endTimestamp(item)
    if (end !== null) endSoFar = Math.max(end, endSoFar ?? end)
  }
  if (!isSessionStreaming) closeTurn(false)
  else if (turn.length > 0) output.push(...groupLiveTail(turn, turnStart, options))
  return output
}

function groupLiveTail<Item>(turn: Item[], turnStart: Time, options: WorkRunOptions<Item>): Item[] {
  const sealed = turn.findLastIndex((item) => options.isAnswer(item) && options.isSealedAnswer(item))
  if (sealed < 0) return groupActivityRuns(turn, turnStart, true, options)
  const boundary = options.boundaryTimestamp(turn[sealed] as Item)
  return [
    ...(groupAnsweredTurn(turn.slice(0, sealed + 1), turnStart, options) ?? []),
    ...groupActivityRuns(turn.slice(sealed + 1), boundary, true, options),
  ]
}

/** Each run of work becomes a group; everything else stays in its place. */
export function groupActivityRuns<Item>(
  items: readonly Item[],
  firstBoundary: Time,
  isLive: boolean,
  options: WorkRunOptions<Item>,
): Item[] {
  const liveMark = isLive
    ? items.findLastIndex((item) => options.isAnswer(item) || options.isCompactBoundary(item))
    : -1
  const output: Item[] = []
  let run: Item[] = []
  let boundary = firstBoundary
  const closeRun = (end: number, next?: Item) => {
    if (run.length > 0) output.push(options.createGroup(run, next, isLive && end - 1 > liveMark, boundary))
    run = []
  }
  for (const [at, item] of items.entries()) {
    if (options.isActivity(item)) {
      run.push(item)
      continue
    }
    closeRun(at, item)
    output.push((isLive && options.activeStandalone?.(item, at > liveMark)) || item)
    boundary = options.boundaryTimestamp(item)
  }
  closeRun(items.length)
  return output
}

/** The answers that stay in sight; null when nothing has answered the turn yet. */
function shownAnswers<Item>(
  turn: readonly Item[],
  options: WorkRunOptions<Item>,
  continuationFollows: boolean,
): Set<number> | null {
  const answers = turn.flatMap((item, at) => (options.isAnswer(item) ? [at] : []))
  const lastAnswer = answers.at(-1)
  if (lastAnswer === undefined) return null
  const shown = new Set<number>()
  const isPartOfBlock = (at: number) => {
    const item = turn[at] as Item
    return options.isAnswer(item) && options.canPrependToAnswer?.(item) !== false
  }
  const lastActivity = (from: number, to: number) => {
    for (let at = to; at >= from; at--) if (options.isActivity(turn[at] as Item)) return at
    return -1
  }
  const blockBefore = (answer: number, from: number) => {
    const lowest = Math.max(lastActivity(from, answer - 1) + 1, from)
    let start = answer
    while (start > lowest && isPartOfBlock(start - 1)) start--
    return Array.from({ length: answer - start + 1 }, (_, index) => start + index)
  }
  const sealed = answers.filter((at) => options.isSealedAnswer(turn[at] as Item))
  let segmentStart = 0
  for (const answer of sealed) {
    const block = blockBefore(answer, segmentStart)
    const isLast = answer === sealed.at(-1) && !continuationFollows
    if (isLast || block.some((at) => !options.isArchivable(turn[at] as Item))) for (const at of block) shown.add(at)
    segmentStart = answer + 1
  }
  if (sealed.length > 0 || continuationFollows) return shown
  if (lastActivity(lastAnswer + 1, turn.length - 1) >= 0) return null
  const hasWork = lastActivity(0, lastAnswer - 1) >= 0
  for (const at of hasWork ? blockBefore(lastAnswer, 0) : [lastAnswer]) shown.add(at)
  return shown
}

interface PendingFold<Item> {
  at: number
  run: Item[]
  next: Item
  boundary: Time
  answerTime: Time
}

/** The answers of a turn, with all that led to them folded away. None when the turn has no answer yet. */
export function groupAnsweredTurn<Item>(
  turn: readonly Item[],
  turnStart: Time,
  options: WorkRunOptions<Item>,
  continuationFollows = false,
): Item[] | undefined {
  const shown = shownAnswers(turn, options, continuationFollows)
  if (!shown) return undefined
  const output: Item[] = []
  let run: Item[] = []
  let boundary = turnStart
  let fold: PendingFold<Item> | null = null

  /** Work that only shows up after the answer, but began before it, joins the work before the answer. */
  const foldsBack = (pending: PendingFold<Item>) =>
    options.foldAnswerTail !== false &&
    run.every((item) => {
      const start = options.startTimestamp(item)
      return start !== null && pending.answerTime !== null && start <= pending.answerTime
    })
  /** True when a group of its own was appended. */
  const closeRun = (next?: Item): boolean => {
    if (run.length === 0) return false
    const folds = fold !== null && foldsBack(fold)
    if (fold && folds) {
      output[fold.at] = options.createCompletedGroup([...fold.run, ...run], fold.next, fold.boundary)
      fold = null
    } else output.push(options.createCompletedGroup(run, next, boundary))
    return !folds
  }
  for (const [at, item] of turn.entries()) {
    const isShownAnswer = shown.has(at)
    if (!isShownAnswer && options.isArchivable(item)) {
      run.push(item)
      continue
    }
    const appended = closeRun(item)
    const answerTime = options.boundaryTimestamp(item)
    if (!isShownAnswer) fold = null
    else if (appended) fold = { at: output.length - 1, run, next: item, boundary, answerTime }
    else if (fold) fold = { ...(fold as PendingFold<Item>), answerTime }
    run = []
    output.push(item)
    boundary = answerTime
  }
  closeRun()
  return output
}
