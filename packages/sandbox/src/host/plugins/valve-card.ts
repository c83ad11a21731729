/*
 * Keeps garden valves in the store and turns each into card blocks with a form and buttons. A
 * press comes back through act, which finds the valve, compares the revision that the card was
 * drawn with, and writes a changed copy with the next revision. Each write is followed by a push
 * that names the card, so that its blocks can be fetched again.
 */
import { randomUUID } from 'node:crypto'
import type { OpenRecord } from 'tamber-shared/records'
import { fields, text } from '../channels/arguments.ts'
import type { Desktop } from '../desktop.ts'
import { outdated, unknownId } from '../refusal.ts'

/** The garden's valve, as a plugin shows it in a conversation. */
interface Valve {
  isOpen: boolean
  litres: string
  note: string
  revision: number
}
const VALVES = 'valves'
/**
 * Shared by all new cards; this works because changes are made on copies and never on the object
 * itself.
 */
const CLOSED: Valve = { isOpen: false, litres: '10', note: '', revision: 1 }

/**
 * The revision goes out as a string and has to come back unchanged with the press. Only the open
 * button submits the form, since only opening needs the litres.
 */
export function valveBlocks({ isOpen, litres, note, revision }: Valve): OpenRecord[] {
  const state = isOpen ? `The valve is open, until ${litres} litres have run.` : 'The valve is closed.'
  const item = (id: string, label: string, more: object = {}) => ({ id, label, disabled: false, ...more })
  return [
    { id: 'text', primitive: 'markdown', fallbackMarkdown: note ? `${state} ${note}` : state },
    {
      ...{ id: 'actions', primitive: 'plugin-card-actions', fallbackMarkdown: '' },
      data: {
        ...{ pluginId: 'meter', revision: String(revision) },
        form: [{ name: 'litres', label: 'Litres', value: litres }],
        items: [
          isOpen
            ? item('close', 'Close the valve', { primary: true })
            : item('open', 'Open the valve', { primary: true, submit: true }),
          item('note', 'Leave a note', { prompt: true }),
        ],
      },
    },
  ]
}

/** What stands on cards, and what their buttons do. */
export function createValveCards({ store, push }: Desktop) {
  const valves = () => store.value<Record<string, Valve>>(VALVES, {})
  const keep = (id: string, valve: Valve) => {
    // Stored before the push, so that whoever reads the card on hearing of it finds the new state.
    store.setValue(VALVES, { ...valves(), [id]: valve })
    const resourceRefs = [{ collectionId: 'plugin-results', kind: 'card', id }]
    push('tamber:remote-resources:changed', { collectionId: 'plugin-results', resourceRefs })
  }
  return {
    blocks: (id: string) => {
      const valve = valves()[id]
      return valve && valveBlocks(valve)
    },
    act(request: OpenRecord): OpenRecord {
      // Requests about the plugin itself carry no card and are settled before one is looked up.
      if (request.collectionId === 'plugins') {
        if (request.actionId === 'open-interaction') return { effects: [], result: { pageId: randomUUID() } }
        if (request.actionId === 'close') return { effects: [] }
        throw unknownId('action')
      }
      const id = text(fields(request.resourceRef).id, 'id')
      const valve = valves()[id]
      if (!valve) throw unknownId('card')
      const { revision, prompt, formValues } = fields(request.input)
      // Two presses on a card with revision 1 cannot both count: the first stores 2, and the
      // second, still bringing '1', is refused.
      if (revision !== String(valve.revision)) throw outdated('The card has changed')
      const next = { ...valve, revision: valve.revision + 1 }
      if (request.actionId === 'open')
        keep(id, { ...next, isOpen: true, litres: text(fields(formValues).litres, 'litres', 16) })
      else if (request.actionId === 'close') keep(id, { ...next, isOpen: false })
      else if (request.actionId === 'note') keep(id, { ...next, note: text(prompt, 'prompt', 200) })
      else throw unknownId('action')
      return { effects: [] }
    },
  }
}

export function addValveCard({ store }: Desktop, sessionId: string): string {
  const callId = randomUUID()
  const valves = store.value<Record<string, Valve>>(VALVES, {})
  // The key is the JSON text of session and call id, and act expects exactly this text as the id
  // of the resource.
  store.setValue(VALVES, { ...valves, [JSON.stringify([sessionId, callId])]: CLOSED })
  return callId
}
