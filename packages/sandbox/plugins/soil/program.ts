import type { BeginPlugin } from '../../src/host/plugins/program.ts'

const begin: BeginPlugin = () => ({ tool: () => ({ text: 'The beds are dry.' }) })
export default begin
