/*
 * Keeps what companions write to each other and serves it in pages. `writeBetween` stores a
 * letter, leaves a row without words in the conversations of both, and tells phones. Those rows
 * and the channel's answers share the metadata of `metaFor`, which describes a letter from one
 * side. Letters of all pairs lie in one list, oldest first, and both numbering and paging rest on
 * that order.
 */
import { HOST } from 'tamber-shared/channels'
import { fields, text, wholeNumber } from '../../channels/arguments.ts'
import { type ChannelGroup, serve } from '../../channels/channel.ts'
import type { HostStore } from '../../data/store.ts'
import { findTeammate, teammatesOf } from '../../data/teammates.ts'
import type { Desktop } from '../../desktop.ts'
import { unknownId } from '../../refusal.ts'

interface LetterBetween {
  id: string
  fromId: string
  toId: string
  text: string
  createdAt: string
}
type NewLetter = Pick<LetterBetween, 'fromId' | 'toId' | 'text'>

const LETTERS = 'messages between companions'
const MAX_PAGE = 200
const PREVIEW_LENGTH = 120

/** The same for both of them. */
const threadOf = ({ fromId, toId }: Pick<LetterBetween, 'fromId' | 'toId'>) => [fromId, toId].sort().join('+')
const allLetters = (store: HostStore) => store.value<LetterBetween[]>(LETTERS, [])

/** A letter as one of the two sees it. */
function metaFor(store: HostStore, letter: LetterBetween, viewerBotId: string) {
  const isOwn = letter.fromId === viewerBotId
  const peerBotId = isOwn ? letter.toId : letter.fromId
  // The two ids are sorted before they are joined, so fern to moss and moss to fern both give
  // 'fern+moss'.
  const threadId = threadOf(letter)
  // The letter must be stored already: its place in the thread, counted from 1, becomes its
  // `sequence`, and one that isn't found would get 0.
  const thread = allLetters(store).filter((other) => threadOf(other) === threadId)
  const botDirectMessage = {
    ...{ v: 1, threadId, viewerBotId, peerBotId, direction: isOwn ? 'sent' : 'received' },
    peerBotName: findTeammate(store, peerBotId)?.name ?? '',
    sequence: thread.findIndex(({ id }) => id === letter.id) + 1,
    preview: letter.text.slice(0, PREVIEW_LENGTH),
  }
  return { botDirectMessage }
}

function keep(store: HostStore, letter: NewLetter): LetterBetween {
  const kept = { ...letter, id: globalThis.crypto.randomUUID(), createdAt: store.time() }
  store.setValue(LETTERS, [...allLetters(store), kept])
  return kept
}

/** One companion writes to another. Both conversations tell that it did, and the words stay between the two. */
export function writeBetween({ store, sessions, push }: Desktop, letter: NewLetter): void {
  // Stored first, because `metaFor` looks the letter up to number it.
  const kept = keep(store, letter)
  for (const { id, sessionId } of teammatesOf(store))
    if (id === kept.fromId || id === kept.toId)
      sessions.writeAlone(sessionId, {
        ...{ role: 'assistant', content: '', createdAt: kept.createdAt },
        agentMeta: metaFor(store, kept, id),
      })
  push('tamber:bot-direct-message:changed', { threadId: threadOf(kept), botIds: [kept.fromId, kept.toId] })
}

export const betweenChannels: ChannelGroup = ({ store }) => [
  serve(HOST.listBotDirectMessages, ([question]) => {
    const { threadId, botId, limit, before } = fields(question)
    const viewerId = text(botId, 'botId')
    const count = wholeNumber(limit, 'limit', 1, MAX_PAGE)
    // The viewer has to be one of the two. For anybody else the list stays empty, and the thread
    // is refused as unknown.
    const isTheirs = (letter: LetterBetween) =>
      threadOf(letter) === threadId && [letter.fromId, letter.toId].includes(viewerId)
    const letters = allLetters(store).filter(isTheirs)
    if (letters.length === 0) throw unknownId('thread')
    // `before` is the id of a letter and is itself left out. With five letters and a limit of 2,
    // the first page takes indexes 3 and 4; asking before the letter at 3 takes 1 and 2. An id
    // that isn't found gives -1, which the clamping turns into an empty page.
    const end = before === undefined ? letters.length : letters.findIndex(({ id }) => id === before)
    return letters
      .slice(Math.max(0, end - count), Math.max(0, end))
      .reverse()
      .map((letter) => ({
        ...{ id: letter.id, role: 'assistant', content: letter.text, createdAt: letter.createdAt },
        agentMeta: metaFor(store, letter, viewerId),
      }))
  }),
]
