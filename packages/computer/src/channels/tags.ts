/*
 * Keeps a catalogue of coloured tags in the store and answers one channel whose request names an
 * action. Sessions carry whole copies of their tags, not ids, so a change to a tag is written into
 * the sessions that carry it as well as into the catalogue. A request is checked as fields, handed
 * to its entry in the table of actions, and answered from what the store then holds. Edits and
 * deletions must give the revision they were based on, and a new order must give the order it
 * replaces.
 */
import type { OpenRecord, SessionRecord } from 'tamber-shared/records'
import { conflict, Refusal, unknownId } from '../refusal.ts'
import { type Fields, fields, knownSession, oneOf, text, texts } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

export interface TaskTag extends OpenRecord {
  id: string
  name: string
  nameCustomized?: boolean
  color: string
  revision: number
  sortOrder: number
  favoriteOrder: number | null
}

const TAG_COLORS = 'red orange yellow green blue purple gray pink coral teal indigo white none'.split(
  ' ',
) as readonly string[]
const ACTIONS = 'list get find create update reorder attach detach previewDelete delete'.split(' ')
const MAX_NAME = 80

/** Coloured labels of tasks. Every action answers with the whole catalogue and the tasks it touched. */
export const tagChannels: ChannelGroup = (desktop) => {
  const { store, sessions, push } = desktop
  const catalogue = () => store.value<TaskTag[]>('tags', []).sort((a, b) => a.sortOrder - b.sortOrder)
  // A session without tags counts as having none, so callers can filter and map freely.
  const tagsOf = (session: SessionRecord) => (session.tags as TaskTag[] | undefined) ?? []
  const carriers = (tagId: string) =>
    store.sessions().filter((session) => tagsOf(session).some(({ id }) => id === tagId))
  // Every change to the catalogue goes through here, so phones are told of it with the full new
  // list.
  const save = (tags: TaskTag[]) => {
    store.setValue('tags', tags)
    push('local-db:task-tags:changed', { tags })
  }
  const setTags = (session: SessionRecord, tags: TaskTag[]) => sessions.patch(session.id, { tags })
  const known = (id: unknown) => {
    const tag = catalogue().find((candidate) => candidate.id === id)
    if (!tag) throw unknownId('tag')
    return tag
  }
  // The comparison is strict: a request that leaves out the revision is refused like an outdated
  // one.
  const unchanged = ({ tagId, revision }: Fields) => {
    const tag = known(tagId)
    if (tag.revision !== revision) throw conflict('This tag has changed meanwhile')
    return tag
  }
  // Names are compared without regard to case, so "Garden" blocks "garden". A rename passes the
  // tag's own id as self; otherwise changing only the case of its name would collide with itself.
  const freeName = (value: unknown, self?: string) => {
    const name = text(value, 'name', MAX_NAME).trim()
    const isTaken = catalogue().some((tag) => tag.id !== self && tag.name.toLowerCase() === name.toLowerCase())
    if (isTaken) throw new Refusal('ALREADY_EXISTS', 'A tag of this name exists')
    return name
  }
  const named = (ids: unknown) => texts(ids, 'sessionIds').map((id) => knownSession(desktop, id))

  /** Each gives the sessions whose tags the answer shows, and what else it tells. */
  const act: Record<string, (request: Fields) => { shown?: SessionRecord[]; more?: object }> = {
    list: () => ({}),
    get: ({ sessionIds }) => ({ shown: named(sessionIds) }),
    find: ({ query }) => {
      const wanted = text(query, 'query').toLowerCase()
      const found = catalogue().filter(({ name }) => name.toLowerCase().includes(wanted))
      return { shown: found.flatMap(({ id }) => carriers(id)) }
    },
    create: ({ name, color }) => {
      const tags = catalogue()
      // The catalogue is sorted, so its last entry has the highest position: after 4 comes 5, and
      // an empty catalogue starts at -1 + 1 = 0.
      const sortOrder = (tags.at(-1)?.sortOrder ?? -1) + 1
      const own = { name: freeName(name), color: oneOf(color, 'color', TAG_COLORS) }
      save([...tags, { id: globalThis.crypto.randomUUID(), ...own, revision: 1, sortOrder, favoriteOrder: null }])
      return {}
    },
    update: (request) => {
      const tag = unchanged(request)
      const { name, color } = request
      // Built before anything is written, so a refused name or colour leaves sessions and
      // catalogue as they were. Fields that the request leaves out keep their values, but the
      // revision rises in any case.
      const next = {
        ...tag,
        ...(name !== undefined && { name: freeName(name, tag.id), nameCustomized: true }),
        ...(color !== undefined && { color: oneOf(color, 'color', TAG_COLORS) }),
        revision: tag.revision + 1,
      }
      const shown = carriers(tag.id)
      for (const session of shown)
        setTags(
          session,
          tagsOf(session).map((own) => (own.id === tag.id ? next : own)),
        )
      save(catalogue().map((own) => (own.id === tag.id ? next : own)))
      return { shown }
    },
    reorder: ({ tagIds, expectedOrder }) => {
      const order = texts(tagIds, 'tagIds')
      const tags = catalogue()
      // Both lists are compared as JSON, so the same ids in another sequence count as a conflict.
      if (JSON.stringify(texts(expectedOrder, 'expectedOrder')) !== JSON.stringify(tags.map(({ id }) => id)))
        throw conflict('The order has changed meanwhile')
      // The index becomes the position, so [b, a] gives b 0 and a 1. Revisions stay as they are,
      // and an edit begun before the move still goes through.
      save(order.map((id, sortOrder) => ({ ...known(id), sortOrder })))
      return {}
    },
    attach: ({ sessionIds, tagIds }) => {
      // Tags and sessions are looked up before the loop, so an unknown id stops the action before
      // any session is patched.
      const added = texts(tagIds, 'tagIds').map(known)
      const shown = named(sessionIds)
      for (const session of shown) {
        // Copies already there are dropped and fresh ones put at the end: [a, b] with a and c
        // attached becomes [b, a, c], without a second a.
        const others = tagsOf(session).filter((own) => !added.some(({ id }) => id === own.id))
        setTags(session, [...others, ...added])
      }
      return { shown }
    },
    detach: ({ sessionIds, tagIds }) => {
      // These ids are not looked up in the catalogue, so a tag that is no longer listed there can
      // still be taken off.
      const removed = texts(tagIds, 'tagIds')
      const shown = named(sessionIds)
      for (const session of shown)
        setTags(
          session,
          tagsOf(session).filter(({ id }) => !removed.includes(id)),
        )
      return { shown }
    },
    previewDelete: ({ tagId }) => ({ more: { taskCount: carriers(known(tagId).id).length } }),
    delete: (request) => {
      const tag = unchanged(request)
      // Found while the sessions still carry the tag; after the loop this search would come back
      // empty and the answer would show none of them.
      const shown = carriers(tag.id)
      for (const session of shown)
        setTags(
          session,
          tagsOf(session).filter(({ id }) => id !== tag.id),
        )
      save(catalogue().filter(({ id }) => id !== tag.id))
      return { shown }
    },
  }

  return [
    serve('local-db:task-tags:execute', ([argument]) => {
      const request = fields(argument)
      // Actions that show no sessions, such as list or create, fall back to an empty list here.
      // The sessions are then read again by id below, because those found before a patch may hold
      // the old tags.
      const { shown = [], more } = act[oneOf(request.action, 'action', ACTIONS)]?.(request) ?? {}
      return {
        tags: catalogue(),
        supportedColors: TAG_COLORS,
        sessions: shown.map(({ id }) => ({ sessionId: id, tags: tagsOf(knownSession(desktop, id)) })),
        ...more,
      }
    }),
  ]
}
