/*
 * Offers stored conversations of other agents for choosing and turns the chosen ones into sessions
 * by way of a job. `invoke` only queues the items; the copying happens in `get`, where each look
 * at a job moves one item a single step. A caller therefore has to keep asking until no item is
 * 'queued' or 'running'. Conversations and jobs both live in the store, so a job is found again by
 * its id alone.
 */
import type { OpenRecord } from 'tamber-shared/records'
import type { RemoteResourceRef } from 'tamber-shared/remote-resource-requests'
import { SESSION_IMPORT_REF } from 'tamber-shared/remote-resources'
import { fields, texts } from '../channels/arguments.ts'
import { newSession, previewOf } from '../data/sessions.ts'
import type { NewMessage } from '../data/store.ts'
import { join } from '../paths.ts'
import { invalidRequest, unknownId } from '../refusal.ts'
import type { CreateCollection } from './collection.ts'

/** A conversation of another agent on this computer. */
export interface ImportableSession {
  /**
   * `invoke` chooses by this key and `advance` looks the conversation up by it again, so it has to
   * be unique in the list.
   */
  key: string
  source: string
  title: string
  /** Null for one outside any project. */
  groupName: string | null
  /**
   * Still shown among the candidates, but left out when a job is made.
   */
  unsupported?: boolean
  /** Its folder is not there any more. */
  missingDir?: boolean
  rows: NewMessage[]
}
interface ImportItem extends OpenRecord {
  key: string
  /**
   * Goes from 'queued' to 'running', then to 'ready', or to 'action' when the folder is missing.
   * The last two are final, because `advance` picks up only the first two.
   */
  status: 'queued' | 'running' | 'action' | 'ready'
}
interface ImportJob {
  id: string
  items: ImportItem[]
}

const MAX_KEYS = 400
const HARNESSES: Record<string, string> = { claude: 'cc', codex: 'codex', pi: 'pi' }

/** Turns conversations of other agents into tasks, one after the other. */
export const createSessionImport: CreateCollection = ({ store, sessions, files }) => {
  const importable = () => store.value<ImportableSession[]>('importable sessions', [])
  const jobs = () => store.value<ImportJob[]>('import jobs', [])
  const resource = (ref: RemoteResourceRef, title: string, data: unknown) => ({
    ...{ ref, revision: store.time(), display: { title }, links: [] },
    blocks: [{ id: 'import', primitive: SESSION_IMPORT_REF.collectionId, fallbackMarkdown: '', data }],
  })

  function candidates() {
    const groups = new Map<string, OpenRecord[]>()
    // The messages are taken out of the entry, so a candidate tells their size and not their
    // words.
    for (const { rows, groupName, ...entry } of importable()) {
      const key = groupName ?? 'dialogue'
      const sizeBytes = JSON.stringify(rows).length
      groups.set(key, [...(groups.get(key) ?? []), { ...entry, groupName: groupName ?? '', sizeBytes }])
    }
    return { groups: [...groups].map(([key, entries]) => ({ key, entries })) }
  }

  function bringOver({ title, source, groupName, rows }: ImportableSession): string {
    const folder = groupName ? join(files.root, groupName) : files.root
    // The preview comes from the last row for which `previewOf` gives one, so rows without a
    // preview at the end are passed over.
    const { id } = sessions.create({
      ...newSession(store.time()),
      ...{ title, agentKind: HARNESSES[source] ?? 'cc', workspaceKind: groupName ? 'project' : 'dialogue' },
      ...{ projectDir: groupName ? folder : null, workingDir: folder },
      preview: rows.map(previewOf).findLast((text) => text !== null) ?? '',
    })
    for (const row of rows) sessions.writeAlone(id, row)
    return id
  }

  /** Whoever looks at a job sees it one step further. */
  function advance(job: ImportJob): void {
    // Takes the first unfinished item, so a second one starts only when the first is 'ready' or
    // 'action'. Two items need four looks: running, ready, running, ready.
    const next = job.items.find(({ status }) => status === 'queued' || status === 'running')
    const conversation = importable().find(({ key }) => key === next?.key)
    if (!next || !conversation) return
    // `next` is an object inside `job`, so changing it in place also changes the items that `get`
    // answers with.
    if (next.status === 'queued') Object.assign(next, { status: 'running', step: 'copy' })
    else if (conversation.missingDir) next.status = 'action'
    else Object.assign(next, { status: 'ready', mode: 'native', sessionId: bringOver(conversation) })
    store.setValue('import jobs', [...jobs().filter(({ id }) => id !== job.id), job])
  }

  return {
    id: SESSION_IMPORT_REF.collectionId,
    get(ref) {
      if (ref.kind === SESSION_IMPORT_REF.kind) return resource(ref, 'Import', candidates())
      const job = jobs().find(({ id }) => id === ref.id)
      if (!job) throw unknownId('import')
      // Comes before the answer is built, so the very first look already reports the first item as
      // 'running'.
      advance(job)
      return resource(ref, 'Import', { kind: 'job', jobId: job.id, items: job.items })
    },
    invoke({ actionId, input }) {
      if (actionId !== 'import') throw unknownId('action')
      const keys = texts(fields(input, 'input').keys, 'keys')
      if (keys.length === 0 || keys.length > MAX_KEYS) throw invalidRequest(`Between 1 and ${MAX_KEYS} keys are needed`)
      // Goes through the stored list and not through the keys: items keep the stored order, a key
      // given twice yields one item, and an unknown key yields none.
      const chosen = importable().filter(({ key, unsupported }) => keys.includes(key) && !unsupported)
      const items = chosen.map(({ key, source, title }) => ({
        ...{ key, source, title, status: 'queued' as const, harness: HARNESSES[source] ?? 'cc' },
      }))
      const job: ImportJob = { id: globalThis.crypto.randomUUID(), items }
      store.setValue('import jobs', [...jobs(), job])
      return { effects: [], result: { kind: 'job', jobId: job.id, items } }
    },
  }
}
