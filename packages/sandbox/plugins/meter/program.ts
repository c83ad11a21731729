/*
 * Runs a water meter with one flow setting and a valve for each card. What it knows lies in the
 * computer's store under the names flow, valves and key, and is read anew on each use. A tool call
 * puts a closed valve on a card, card turns that valve into text and buttons, and act takes a
 * pressed button, stores the next revision and announces the card. Pages reach the same flow
 * functions through request, so a tool and a page obey the same limits.
 */
import type { BeginPlugin, ToolAnswer } from 'computer/plugins/program'
import { askPhone } from './ask-phone.ts'

/** The garden's valve, as it stands on a card of a conversation. */
interface Valve {
  isOpen: boolean
  litres: string
  note: string
  revision: number
}
type Valves = Record<string, Valve>

/**
 * Also the source of the litres that a card goes back to when a flood is declined.
 */
const CLOSED: Valve = { isOpen: false, litres: '10', note: '', revision: 1 }
const FLOOD = 500

const begin: BeginPlugin = (computer) => {
  const flow = () => computer.kept('flow', 40)
  const valves = () => computer.kept<Valves>('valves', {})
  const tellFlow = (): ToolAnswer => ({ text: `${flow()} litres an hour`, structured: { litres: flow() } })
  const setFlow = (litres: unknown) => {
    // Strings are refused too: 40 passes, while '40', 40.5 and 101 throw before anything is kept
    // or sent.
    if (!Number.isInteger(litres) || Number(litres) < 0 || Number(litres) > 100)
      throw new Error('The flow is a whole number from 0 to 100')
    computer.keep('flow', litres)
    computer.send('flow', { litres })
    return tellFlow()
  }

  return {
    tool(name, input, cardId) {
      if (name === 'read_flow') return tellFlow()
      if (name === 'set_flow') return setFlow(input.litres)
      if (name !== 'show_valve' || !cardId) throw new Error('The meter has no such tool')
      // Showing the valve again on the same card overwrites its entry, so it is closed and back at
      // revision 1.
      computer.keep('valves', { ...valves(), [cardId]: CLOSED })
      return { text: 'The valve is shown.' }
    },
    card(cardId) {
      const valve = valves()[cardId]
      if (!valve) return null
      const { isOpen, litres, note, revision } = valve
      const state = isOpen ? `The valve is open, until ${litres} litres have run.` : 'The valve is closed.'
      const item = (id: string, label: string, more: object = {}) => ({ id, label, disabled: false, ...more })
      const items = [
        isOpen
          ? item('close', 'Close the valve', { primary: true })
          : item('open', 'Open the valve', { primary: true, submit: true }),
        item('note', 'Leave a note', { prompt: 'What shall stand there?' }),
      ]
      const form = [{ name: 'litres', label: 'Litres', value: litres }]
      // The revision travels to the card as text and comes back with a pressed button, where act
      // compares it.
      const data = { pluginId: 'meter', revision: String(revision), form, items, ...(isOpen && { live: 'Water runs' }) }
      return [
        { id: 'text', primitive: 'markdown', fallbackMarkdown: note ? `${state} ${note}` : state },
        { id: 'actions', primitive: 'plugin-card-actions', fallbackMarkdown: '', data },
      ]
    },
    async act(cardId, actionId, { revision, prompt, formValues }, pageId) {
      const valve = valves()[cardId]
      if (!valve) throw new Error('No such card')
      // A button drawn at revision 3 is refused once the valve stands at 4, so a press never acts
      // on a state its user did not see.
      if (revision !== String(valve.revision)) throw new Error('The card has changed')
      const change = (changes: Partial<Valve>) => {
        computer.keep('valves', { ...valves(), [cardId]: { ...valve, ...changes, revision: valve.revision + 1 } })
        computer.cardChanged(cardId)
      }
      if (actionId === 'note') return change({ note: String(prompt) })
      if (actionId === 'close') return change({ isOpen: false })
      if (actionId !== 'open') throw new Error('The valve has no such button')
      const litres = String((formValues as Record<string, unknown> | undefined)?.litres ?? '')
      // '499' opens at once, '500' is asked about first. Text that is no number compares as false
      // and is asked about too.
      if (Number(litres) < FLOOD) return change({ isOpen: true, litres })
      // The card waits for nobody: whoever pressed the button is asked on its page.
      void computer
        .ask(pageId, {
          ...{ kind: 'confirm', title: 'That much water?', confirmText: 'Open it', cancelText: 'Leave it closed' },
          body: `${litres} litres flood two beds.`,
        })
        .then((isMeant) => change(isMeant === true ? { isOpen: true, litres } : { litres: CLOSED.litres }))
    },
    // Names other than 'key' pass unread. A key is kept just when its trimmed text has the right
    // beginning; otherwise nothing is stored and the answer is false.
    accept(name, value) {
      if (name !== 'key') return true
      const isRight = String(value).trim().startsWith('wm-')
      if (isRight) computer.keep('key', value)
      return isRight
    },
    request({ path, method, body }, pageId) {
      if (path.startsWith('/ask/')) return askPhone(computer, pageId, path.slice('/ask/'.length))
      if (path !== '/flow') throw new Error('The meter has no such page')
      return method === 'PUT'
        ? setFlow((body as { litres?: unknown } | null)?.litres).structured
        : tellFlow().structured
    },
  }
}
export default begin
