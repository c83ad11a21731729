import type { BeginPlugin } from 'computer/plugins/program'

const begin: BeginPlugin = () => ({
  tool: () => ({ text: 'It looks like the water meter.' }),
  request({ path }) {
    // Whoever asks for this program's end gets it.
    if (path === '/crash') process.exit(1)
    return { path }
  },
})
export default begin
