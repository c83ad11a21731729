/*
 * Presents companions as resources and carries out changes to them. Reading starts from
 * `toResource`, to which a full look adds the actions and blocks of the companion's page. Invoking
 * leads to creation, to a page, or to the retry and delete of a companion whose setup isn't
 * finished. `changeTeammate` applies changes from outside the collection, and a removal started on
 * a page comes back through it. Companion and conversation are tied together by `sessionId`.
 */
import type { OpenRecord } from 'tamber-shared/records'
import { MANAGE_COMPANIONS, manageCompanions } from '../companions/conversation/channel-connections.ts'
import { createCompanion, creationForm, isCreation, OPEN_CREATION } from '../companions/create/creation.ts'
import { pageActions, pageBlocks, pageResource, runOnPage } from '../companions/profile/page.ts'
import { findPage } from '../companions/profile/pages.ts'
import { forgetProfile, profileOf } from '../companions/profile/stored-profile.ts'
import {
  findTeammate,
  noteOnTeammate,
  patchTeammate,
  SETUP_STAGES,
  saveTeammates,
  TEAMMATES,
  type Teammate,
  teammatesOf,
} from '../data/teammates.ts'
import type { Desktop } from '../desktop.ts'
import { unknownId } from '../refusal.ts'
import type { TeammateChange } from '../types.ts'
import type { CreateCollection } from './collection.ts'

/** As its owner would, or as things go on a computer. */
export function changeTeammate(desktop: Desktop, id: string, change: TeammateChange): void {
  const { store, sessions } = desktop
  // Edits run before the teammates are read, so what a form has saved by then is part of the list
  // that is saved at the end.
  for (const [pageId, values] of Object.entries(change.edits ?? {})) editPage(desktop, pageId, values)
  const mates = teammatesOf(store)
  const mate = mates.find((one) => one.id === id)
  if (!mate) return
  const session = store.session(mate.sessionId)
  // A missing stage leaves the old one. `isSpoilt` goes through `??`, so an explicit false clears
  // the mark while undefined keeps it.
  const next = { ...mate, ...(change.stage && { stage: change.stage }), isSpoilt: change.isSpoilt ?? mate.isSpoilt }
  // Moving starts a new session in the same place with the same companion. The id of the old one
  // is added to `earlier`, so the way back to it isn't lost.
  if (change.moves && session) {
    const { title, source, companion, workspaceKind, projectDir, workingDir } = session
    const moved = sessions.create({ title, source, companion, workspaceKind, projectDir, workingDir })
    sessions.writeAlone(moved.id, { role: 'assistant', content: 'Let us go on here.' })
    next.sessionId = moved.id
    next.earlier = [...(mate.earlier ?? []), mate.sessionId]
  }
  if (change.leaves) sessions.patch(mate.sessionId, { status: 'deleted' })
  // Replaces or drops the one entry and keeps the order of the others. The comparison is by
  // object, which works because `mate` was found in this same array.
  saveTeammates(
    desktop,
    mates.flatMap((one) => (one !== mate ? [one] : change.leaves ? [] : [next])),
  )
}

/** Its conversation goes with it. */
const removeTeammate = (desktop: Desktop) => (mate: Teammate) => {
  changeTeammate(desktop, mate.id, { leaves: true })
  forgetProfile(desktop.store, mate.id)
}

/** At the computer itself nobody fills in whole forms. */
function editPage(desktop: Desktop, pageId: string, values: Record<string, string | boolean>): void {
  const page = findPage(desktop, pageId, { remove: removeTeammate(desktop) })
  // The first key alone picks the form, and all values then go to that form. One edit must
  // therefore stay within the fields of a single form.
  const [field = ''] = Object.keys(values)
  void page?.panels.find(({ form }) => form?.fields?.some(({ id }) => id === field))?.form?.run(values)
}

export const createTeammates: CreateCollection = (desktop) => {
  const { store } = desktop
  const toResource = (mate: Teammate): OpenRecord => {
    const { id, name, about, emoji, picture, sessionId, follows = [], stage, isSpoilt } = mate
    // Returns before the session and profile are read, so a spoilt companion has nothing but its
    // ref and a null display.
    if (isSpoilt) return { ref: { collectionId: TEAMMATES, kind: 'bot', id }, display: null }
    const session = store.session(sessionId)
    const lastReplyAt = session ? Date.parse(session.updatedAt) : undefined
    // The revision joins the session's time with the profile's revision, so a change in either
    // gives a new one. Without a session the first half is 0.
    return {
      ref: { collectionId: TEAMMATES, kind: 'bot', id },
      revision: `${session?.updatedAt ?? 0}/${profileOf(store, id, desktop.options.clock.now()).revision}`,
      display: {
        title: name,
        subtitle: about,
        preview: session?.preview || undefined,
        timestamp: lastReplyAt,
        lastReplyAt,
        avatar: {
          ...(picture ? { kind: 'media', value: picture } : { kind: 'emoji', value: emoji }),
          fallbackText: name.slice(0, 1),
        },
      },
      links: [
        ...(session ? [{ rel: 'conversation', target: { kind: 'session', sessionId } }] : []),
        ...follows.map((followed) => ({ rel: 'following', target: { kind: 'session', sessionId: followed } })),
      ],
      ...(stage && {
        blocks: [{ id: 'invitation', primitive: 'status', fallbackMarkdown: '', data: { stage } }],
        // The first is never what somebody wants who only wants it tried again.
        actions: [
          { id: 'delete', label: 'Delete', tone: 'destructive', confirmation: { title: `Delete ${name}?` } },
          ...(stage === 'failed' ? [{ id: 'retry', label: 'Try again' }] : []),
        ],
      }),
    }
  }
  return {
    id: TEAMMATES,
    info: () => ({
      ...{ id: TEAMMATES, resourceKind: 'bot', placement: 'home-scope', actions: [OPEN_CREATION] },
      title: { fallback: 'Teammates', translations: { 'zh-CN': '伙伴' } },
    }),
    list: () => teammatesOf(store).map(toResource),
    get(ref, { client, query }) {
      const { id } = ref
      if (isCreation(id)) return creationForm()
      const mate = findTeammate(store, id)
      const page = findPage(desktop, id, { query, remove: removeTeammate(desktop) })
      // Some pages belong to no companion; they are shown by themselves. Only an id with neither
      // is unknown.
      if (!mate && page) return pageResource(ref, page)
      if (!mate) throw unknownId('resource')
      // Each look at a companion in setup takes it one step along `SETUP_STAGES`, while 'failed'
      // and 'ready' stay put. The constant keeps the stage from before that step, and `isWhole`
      // goes by it.
      const { stage } = mate
      if (stage && stage !== 'failed' && stage !== 'ready')
        noteOnTeammate(store, mate.id, { stage: SETUP_STAGES[SETUP_STAGES.indexOf(stage) + 1] })
      // Lists and cards ask for nothing that is filled in.
      const isWhole = page && (!stage || stage === 'ready') && client.primitives.includes('form')
      // The page's actions and blocks are spread last, so for a 'ready' companion they take the
      // place of the invitation's.
      return { ...toResource(mate), ...(isWhole && { actions: pageActions(page), blocks: pageBlocks(page) }) }
    },
    invoke(request) {
      const { resourceRef, actionId, input } = request
      // Answered before the id is looked at, because these settings aren't about one companion.
      if (actionId === MANAGE_COMPANIONS) return manageCompanions(store, request)
      const id = resourceRef?.id ?? ''
      if (isCreation(id)) return createCompanion(desktop, input)
      const stage = findTeammate(store, id)?.stage
      // During setup the page is withheld, so the action falls through to 'retry' and 'delete'
      // below. With no stage, or at 'ready', a page that is found answers every action itself.
      const page = stage && stage !== 'ready' ? null : findPage(desktop, id, { remove: removeTeammate(desktop) })
      if (page) return runOnPage(page, actionId, input)
      if (actionId === 'retry') patchTeammate(desktop, id, { stage: 'profile' })
      else if (actionId === 'delete')
        saveTeammates(
          desktop,
          teammatesOf(store).filter((mate) => mate.id !== id),
        )
      else throw unknownId('action')
      return { effects: [] }
    },
  }
}
