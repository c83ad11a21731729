/*
 * Turns a companion's stored memories into two pages: a searchable list grouped by kind, and a
 * single entry with forms to edit or forget it. The list links to its entries by resource id. The
 * forms write the whole array of memories back through the desk's change, which replaces the
 * stored one.
 */
import { companionMemoryRef } from 'tamber-shared/remote-resources'
import type { PagePanel, ProfilePage, Words } from './page.ts'
import type { PageDesk } from './page-desk.ts'
import { MEMORY_KINDS, type Memory, type MemoryKind } from './stored-profile.ts'

const KIND_NAMES: Record<MemoryKind, Words> = {
  garden: { fallback: 'About the garden', translations: { 'zh-CN': '关于花园' } },
  people: { fallback: 'About people', translations: { 'zh-CN': '关于人' } },
  habits: { fallback: 'How Ada likes it', translations: { 'zh-CN': 'Ada 的习惯' } },
}
const PREVIEW = 120
const SEARCH: PagePanel = {
  ...{ id: 'search', primitive: 'search' },
  more: { placeholder: { fallback: 'A plant, a person, a habit', translations: { 'zh-CN': '植物、人或习惯' } } },
}

export function memoryListPage({ mate, profile }: PageDesk, query: string): ProfilePage {
  const wanted = query.toLowerCase()
  // The line break keeps a one-line query from matching across the end of a title and the start of
  // its body.
  const found = profile.memories.filter(({ title, body }) => `${title}\n${body}`.toLowerCase().includes(wanted))
  return {
    ...{ display: { title: 'Memory' }, revision: String(profile.revision) },
    panels: [
      SEARCH,
      ...MEMORY_KINDS.map((kind) => {
        // A kind without matches still gets its panel, with an empty list and a count of 0.
        const own = found.filter((memory) => memory.kind === kind)
        // findPage takes the part after the slash as the memory's id, so "memory:fern/12" opens
        // entry 12.
        const list = own.map(({ id, title, body, at }) => ({
          ...{ id, title, subtitle: body.slice(0, PREVIEW), timestamp: at },
          resourceId: `${companionMemoryRef(mate.id).id}/${id}`,
        }))
        return { id: kind, title: KIND_NAMES[kind], list, more: { count: own.length } }
      }),
    ],
  }
}

export function memoryEntryPage({ profile, change, desktop }: PageDesk, id: string): ProfilePage | null {
  const memory = profile.memories.find((one) => one.id === id)
  if (!memory) return null
  const { title, body, kind, at, revision } = memory
  const others = profile.memories.filter((one) => one !== memory)
  // The edited memory moves to the front with the present time. Fields missing from the input keep
  // their values, because the input is spread over the old memory.
  const save = (input: Partial<Memory>) =>
    change({
      memories: [{ ...memory, ...input, at: desktop.options.clock.now(), revision: revision + 1 }, ...others],
    })
  // This revision is the memory's own, so it stays the same when another memory is edited. The
  // list page uses the profile's.
  return {
    ...{ display: { title, subtitle: KIND_NAMES[kind], timestamp: at }, revision: String(revision) },
    panels: [
      {
        id: 'entry',
        text: body,
        form: {
          label: 'Save',
          fields: [
            { id: 'title', label: 'Title', kind: 'text', required: true },
            { id: 'body', label: 'Text', kind: 'multiline' },
          ],
          values: { title, body },
          run: (input) => void save(input),
        },
      },
      { id: 'remove', form: { label: 'Forget', tone: 'destructive', run: () => void change({ memories: others }) } },
    ],
  }
}
