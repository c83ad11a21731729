/*
 * Presents teammates, plugin cards and the session import to phones as remote resources. A phone
 * reads the manifest, lists a collection, gets one resource and invokes an action on it, and each
 * request is routed by its collectionId. Teammates are built afresh from the store and their
 * sessions at every request. Mail cards, valve cards and the import are handled by helpers that
 * are created once per computer and shared by get and invoke.
 */
import type { OpenRecord } from 'tamber-shared/records'
import { SESSION_IMPORT_REF } from 'tamber-shared/remote-resources'
import { createMailCards } from '../plugins/mail-card.ts'
import { createValveCards } from '../plugins/valve-card.ts'
import { unknownId } from '../refusal.ts'
import { fields, text, wholeNumber } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'
import { createSessionImport } from './session-import.ts'

/**
 * Both the default and the highest limit of a listing.
 */
const MAX_ITEMS = 200

/** A helper that lives on this computer and has a conversation of its own. */
export interface Teammate {
  id: string
  name: string
  about: string
  emoji: string
  sessionId: string
  /** The tasks that it keeps an eye on. */
  follows?: string[]
}

/** What a plugin shows for a tool call, by the JSON of the task's id and the card's. */
export type PluginCards = Record<string, OpenRecord[]>

/** Collections that the computer adds to the phone's home. */
export const resourceChannels: ChannelGroup = (desktop) => {
  const { store } = desktop
  // Created here and not inside the handlers, so that get and invoke work on the same instance.
  const sessionImport = createSessionImport(desktop)
  const valves = createValveCards(desktop)
  const mails = createMailCards(desktop)
  const teammates = () => store.value<Teammate[]>('teammates', [])
  // Joins the stored teammate with its session, which may be missing. A missing list of follows
  // counts as empty.
  const toResource = ({ id, name, about, emoji, sessionId, follows = [] }: Teammate): OpenRecord => {
    const session = store.session(sessionId)
    // The session's text date becomes milliseconds, for the timestamp as well as lastReplyAt.
    const lastReplyAt = session ? Date.parse(session.updatedAt) : undefined
    // The revision is the session's updatedAt, so it moves when the session does; without a
    // session it is '0', and the preview, the times and the conversation link are absent. An empty
    // preview is left out too.
    return {
      ref: { collectionId: 'teammates', kind: 'bot', id },
      revision: session?.updatedAt ?? '0',
      display: {
        title: name,
        subtitle: about,
        preview: session?.preview || undefined,
        timestamp: lastReplyAt,
        lastReplyAt,
        avatar: { kind: 'emoji', value: emoji, fallbackText: name.slice(0, 1) },
      },
      links: [
        ...(session ? [{ rel: 'conversation', target: { kind: 'session', sessionId } }] : []),
        ...follows.map((followed) => ({ rel: 'following', target: { kind: 'session', sessionId: followed } })),
      ],
    }
  }
  // Teammates are the one collection that can be listed. Plugin results and the session import are
  // reached by get and invoke, and a listing of them ends in this refusal.
  const collection = (id: unknown) => {
    if (text(id, 'collectionId') !== 'teammates') throw unknownId('collection')
    return teammates().map(toResource)
  }
  return [
    serve('tamber:remote-resources:manifest', () => ({
      protocolVersion: 1,
      collections:
        teammates().length > 0
          ? [
              {
                id: 'teammates',
                resourceKind: 'bot',
                title: { fallback: 'Teammates', translations: { 'zh-CN': '伙伴' } },
                placement: 'home-scope',
              },
            ]
          : [],
    })),
    serve('tamber:remote-resources:list', ([request]) => {
      const { collectionId, limit, query } = fields(request)
      // A limit outside 1 to 200 goes to wholeNumber to be judged; it is not trimmed here.
      const most = limit === undefined ? MAX_ITEMS : wholeNumber(limit, 'limit', 1, MAX_ITEMS)
      // An empty string is contained in every text, so a request without a query keeps all items.
      const wanted = query === undefined ? '' : text(query, 'query', 1_000).toLowerCase()
      // Searches the JSON of the display, which covers name, description and preview at once,
      // regardless of case. The id and the links are not part of it.
      const items = collection(collectionId).filter((item) =>
        JSON.stringify(item.display).toLowerCase().includes(wanted),
      )
      // Cut after the filter, so the limit counts matches and not the teammates looked through.
      return { collectionId, items: items.slice(0, most) }
    }),
    serve('tamber:remote-resources:get', ([request]) => {
      const ref = fields(fields(request).ref, 'ref')
      const { collectionId, id } = ref
      // Must come before collection(), which knows teammates only and would refuse this id.
      if (collectionId === SESSION_IMPORT_REF.collectionId) return sessionImport.get(ref)
      if (collectionId === 'plugin-results') {
        const cardId = text(id, 'id')
        // The first source that knows the card wins: mails, then valves, then the cards in the
        // store. An empty array from a helper counts as an answer, because ?? passes over null and
        // undefined alone.
        const blocks =
          mails.blocks(cardId) ?? valves.blocks(cardId) ?? store.value<PluginCards>('plugin cards', {})[cardId]
        if (!blocks) throw unknownId('card')
        return { ref, revision: '1', display: { title: 'Result' }, links: [], blocks }
      }
      const found = collection(collectionId).find((item) => (item.ref as OpenRecord).id === id)
      if (!found) throw unknownId('resource')
      return found
    }),
    serve('tamber:remote-resources:invoke', ([request]) => {
      const { collectionId, actionId, input } = fields(request)
      // The card's id is demanded for plugin results alone; requests to other collections need no
      // resourceRef.
      const cardId = collectionId === 'plugin-results' ? text(fields(fields(request).resourceRef).id, 'id') : ''
      // Mail cards are asked first, since the next line sends every other plugin result to the
      // valves.
      if (mails.has(cardId)) return mails.act(cardId, fields(request))
      if (collectionId === 'plugins' || collectionId === 'plugin-results') return valves.act(fields(request))
      // What is left has to be the import action on the import's own collection; teammates have no
      // actions.
      if (collectionId !== SESSION_IMPORT_REF.collectionId || actionId !== 'import') throw unknownId('action')
      return sessionImport.start(input)
    }),
  ]
}
