import type { BeginPlugin } from '../../src/host/plugins/program.ts'

const begin: BeginPlugin = () => ({
  tool: () => ({ text: 'It looks like the water meter.' }),
  request({ path }) {
    // Whoever asks for this program's end gets it.
    if (path === '/crash') process.exit(1)
    return { path }
  },
})
export default begin
