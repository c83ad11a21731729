import type { BeginPlugin } from 'computer/plugins/program'

interface Entry {
  day: string
  title: string
}

const begin: BeginPlugin = (computer) => {
  const entries = () => computer.kept<Entry[]>('entries', [])
  const add = (title: string) => {
    const day = new Date().toISOString().slice(0, 10)
    computer.keep('entries', [...entries(), { day, title }])
    computer.send('entries', entries())
    computer.markUnread()
  }
  return {
    tool(_, input) {
      add(String(input.title ?? 'Water the beds'))
      return { text: 'It stands in the calendar.' }
    },
    accept(name, value) {
      computer.keep(name, value)
      return true
    },
    async request({ path, method }, pageId) {
      if (path !== '/entries') throw new Error('The calendar has no such page')
      if (method === 'DELETE') {
        const question = { title: 'Empty the calendar?', body: 'All watering days go.', danger: true }
        if ((await computer.ask(pageId, { kind: 'confirm', ...question })) === true) computer.keep('entries', [])
      }
      return { city: computer.kept('city', null), entries: entries() }
    },
  }
}
export default begin
