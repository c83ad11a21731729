/*
 * Keeps a list of strings that the tool reads as lines of text and the page reads or extends. A
 * POST without text adds an empty note.
 */
import type { BeginPlugin } from 'computer/plugins/program'

const begin: BeginPlugin = (computer) => {
  const notes = () => computer.kept<string[]>('notes', [])
  return {
    tool: () => ({ text: notes().join('\n') || 'Nothing stands there yet.' }),
    request({ path, method, body }) {
      if (path !== '/notes') throw new Error('The notes have no such page')
      if (method === 'POST')
        computer.keep('notes', [...notes(), String((body as { text?: unknown } | null)?.text ?? '')])
      return notes()
    },
  }
}
export default begin
