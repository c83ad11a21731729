/*
 * Answers a tool call with a fixed sentence and keeps no state.
 */
import type { BeginPlugin } from 'computer/plugins/program'

const begin: BeginPlugin = () => ({ tool: () => ({ text: 'The beds are dry.' }) })
export default begin
