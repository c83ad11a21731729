import { hasRichAnswer } from 'tamber-shared/conversation/rich-answer-segments'
import { botTaskResultKey, readBotTaskResults } from '@/chat/cards/task-results'
import { companionProcessItems } from '@/chat/teammates/companion-items'
import type { MessageRenderItem } from '@/sessions/conversation/items/render-items'
import type { ArrangeItems } from '@/sessions/session-screen/dress/session-dress'
import { NO_FACTS, readTalkFacts, type TalkFacts } from './talk-facts'

type Items = readonly MessageRenderItem[]
type MessageItem = Extract<MessageRenderItem, { type: 'message' }>
type WorkGroup = Extract<MessageRenderItem, { type: 'work_group' }>

const factsOf = new WeakMap<Items, TalkFacts>()

export function talkFacts(talk: Items): TalkFacts {
  const known = factsOf.get(talk) ?? readTalkFacts(talk, NO_FACTS)
  factsOf.set(talk, known)
  return known
}

/**
 * Reads a session as a talk. What was said before the user's last words is gone through once, and while an answer grows
 * only its own row changes: with thousands of rows above it, anything else would take longer than the words themselves.
 */
export function createTalkArrangement(): ArrangeItems {
  let last: { items: Items; isRunning: boolean; talk: Items } | null = null
  let past: { items: Items; talk: Items } = { items: [], talk: [] }
  const arrangeAnew = (items: Items, isRunning: boolean): Items => {
    const turn = Math.max(0, items.findLastIndex(isOfUser))
    if (past.items.length !== turn || !past.items.every((item, at) => item === items[at])) {
      const before = items.slice(0, turn)
      past = { items: before, talk: companionProcessItems(before, false) }
    }
    const present = keepJournals(last?.talk ?? [], companionProcessItems(items.slice(turn), isRunning))
    const talk = [...withoutReported(past.talk, present), ...present]
    factsOf.set(talk, readTalkFacts(present, talkFacts(past.talk)))
    return talk
  }
  return (items, isRunning) => {
    const grown = last && last.isRunning === isRunning ? growTalk(last.talk, last.items, items) : null
    const talk = grown ?? arrangeAnew(items, isRunning)
    last = { items, isRunning, talk }
    return talk
  }
}

const isOfUser = (item: MessageRenderItem) => item.type === 'message' && item.message.kind === 'user'

/** A task's end that a later reply tells of needs no row of its own. */
function withoutReported(talk: Items, present: Items): Items {
  const reports = present.flatMap((item) => {
    const isReply = item.type === 'message' && item.message.turnCompleted === true && item.message.body.trim() !== ''
    return isReply ? readBotTaskResults(item.message.source.agentMeta?.botTaskResults).map(botTaskResultKey) : []
  })
  if (reports.length === 0) return talk
  return talk.filter((item) => {
    const [result] = item.type === 'message' ? readBotTaskResults([item.message.companion?.meta]) : []
    return !result || !reports.includes(botTaskResultKey(result))
  })
}

/** The talk with the one row that has more text now; null when anything else is different. */
function growTalk(talk: Items, before: Items, items: Items): Items | null {
  if (before === items) return talk
  if (before.length !== items.length) return null
  const at = items.findLastIndex((item, index) => item !== before[index])
  const [shorter, longer] = [before[at], items[at]]
  if (shorter?.type !== 'message' || longer?.type !== 'message' || !isSameButLonger(shorter, longer)) return null
  for (let index = 0; index < at; index++) if (items[index] !== before[index]) return null
  const next = replaceRow(talk, shorter, longer)
  if (next) factsOf.set(next, talkFacts(talk))
  return next
}

function isSameButLonger({ key, message: a }: MessageItem, { key: longerKey, message: b }: MessageItem): boolean {
  const isGrowing = key === longerKey && a.isStreaming === true && b.isStreaming === true
  const isSameKind = a.turnCompleted === b.turnCompleted && a.createdAt === b.createdAt
  const isAnswer = a.body.trim() !== '' && b.body.trim() !== ''
  return isGrowing && isSameKind && isAnswer && hasRichAnswer(a.body) === hasRichAnswer(b.body)
}

function replaceRow(talk: Items, row: MessageItem, next: MessageItem): Items | null {
  for (let at = talk.length - 1; at >= 0; at--) {
    const item = talk[at]
    if (item === row) return talk.with(at, next)
    if (item?.type !== 'work_group') continue
    const place = item.children.lastIndexOf(row)
    if (place >= 0) return talk.with(at, { ...item, children: item.children.with(place, next) })
  }
  return null
}

/** Journals are made anew each time; one of the same rows is the one of before, so that it is not drawn again. */
function keepJournals(before: Items, present: Items): Items {
  return present.map((item) => {
    if (item.type !== 'work_group') return item
    const held = before.findLast(({ key }) => key === item.key)
    return held?.type === 'work_group' && isSameGroup(held, item) ? held : item
  })
}

function isSameGroup(a: WorkGroup, b: WorkGroup): boolean {
  const isSame = (['isStreaming', 'startedAtMs', 'durationMs', 'deferred'] as const).every(
    (name) => a[name] === b[name],
  )
  return isSame && a.children.length === b.children.length && a.children.every((child, at) => child === b.children[at])
}
