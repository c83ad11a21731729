/*
 * Reduces a tool call to a coarse phase for a status line, so that the line need not reveal what
 * the call works on. publicToolPhase looks for a memory action first and asks the general tool
 * descriptor only if there is none. publicToolResultPhase then takes that phase and gives the one
 * that follows it. The phase type and the list that readWorkingPhase checks against both derive
 * from WORKING_PHASE_KEYS, so a new phase starts there.
 */
import type { CommandIntentAction } from 'tamber-shared/tool-calls/shell/command-intent'
import { describeToolUse } from 'tamber-shared/tool-calls/tool-descriptor'
import { parseToolName } from 'tamber-shared/tool-calls/tool-name'
import { asRecord, readOneOf } from '@/lib/read-record'

/** What status lines say that an agent is doing, with their texts. */
export const WORKING_PHASE_KEYS = {
  thinking: 'ccAgent.agentStatus.thinking',
  replying: 'ccAgent.agentStatus.replying',
  processing: 'ccAgent.agentStatus.processing',
  compacting: 'ccAgent.agentStatus.organizingConversation',
  'reading-memory': 'ccAgent.agentStatus.readingMemory',
  'saving-memory': 'ccAgent.agentStatus.savingMemory',
  'deleting-memory': 'ccAgent.agentStatus.deletingMemory',
  'organizing-memory': 'ccAgent.agentStatus.organizingMemory',
  'reading-file': 'ccAgent.agentStatus.readingFile',
  'saving-file': 'ccAgent.agentStatus.savingFile',
  searching: 'ccAgent.agentStatus.searchingWeb',
  'reading-web': 'ccAgent.agentStatus.readingWeb',
  'searching-files': 'ccAgent.agentStatus.searchingFiles',
  testing: 'ccAgent.agentStatus.testing',
  checking: 'ccAgent.agentStatus.checking',
  'reviewing-memory': 'ccAgent.agentStatus.reviewingMemory',
  'reviewing-files': 'ccAgent.agentStatus.reviewingFiles',
  'reviewing-sources': 'ccAgent.agentStatus.reviewingSources',
  'reviewing-checks': 'ccAgent.agentStatus.reviewingChecks',
} as const
export type WorkingPhase = keyof typeof WORKING_PHASE_KEYS
export const WORKING_PHASES = Object.keys(WORKING_PHASE_KEYS) as WorkingPhase[]

export const readWorkingPhase = (value: unknown): WorkingPhase | null => readOneOf(value, WORKING_PHASES)

/**
 * The pattern is anchored at both ends: "Compacting context…" and "compacting..." match, while
 * "compacting.." and any longer sentence do not.
 */
export const isCompactingWorkingStatus = (text: unknown): boolean =>
  typeof text === 'string' && /^compacting(?: context)?(?:\.{3}|…)?$/i.test(text.trim())

/**
 * Keys are typed unknown so that a raw input value can be looked up unchecked. In a Map, a name
 * like "__proto__" finds nothing, as it might in a plain object.
 */
const MEMORY_TOOLS = new Map<unknown, string>(
  ['read', 'search', 'list', 'write', 'delete', 'review', 'consolidate'].map((action) => [`memory_${action}`, action]),
)
/**
 * Uses the same action words as MEMORY_TOOLS. An action added there but not here finds no phase
 * and falls through to the descriptor.
 */
const MEMORY_PHASES = new Map<unknown, WorkingPhase>([
  ['write', 'saving-memory'],
  ['delete', 'deleting-memory'],
  ['review', 'reviewing-memory'],
  ['consolidate', 'organizing-memory'],
  ...['read', 'search', 'list'].map((action) => [action, 'reading-memory'] as const),
])
/**
 * Intents that are not listed end as "processing".
 */
const INTENT_PHASES: Partial<Record<CommandIntentAction, WorkingPhase>> = {
  read: 'reading-file',
  ...{ search: 'searching-files', list: 'searching-files', gitGrep: 'searching-files', gitLsFiles: 'searching-files' },
  fetch: 'reading-web',
  test: 'testing',
  ...{
    verify: 'checking',
    typecheck: 'checking',
    lint: 'checking',
    checkSyntax: 'checking',
    checkFormatting: 'checking',
  },
}

/**
 * The result is unknown because the action of bot_memory is passed on straight from the input; the
 * lookup in MEMORY_PHASES sorts out bad values.
 */
function memoryAction(toolName: string, input: Record<string, unknown>): unknown {
  if (toolName === 'bot_memory') return input.action
  const name = parseToolName(toolName)
  if (name.kind !== 'mcp' || name.server !== 'zephyn_memory') return undefined
  // A wrapped call names its real tool in the input: "memory_consolidate" gives "consolidate",
  // which becomes "organizing-memory".
  return MEMORY_TOOLS.get(name.tool === 'call_tool' ? input.name : name.tool)
}

/** What a tool call looks like from outside, without saying what it works on. */
export function publicToolPhase(toolName: unknown, toolInput: unknown): WorkingPhase {
  if (typeof toolName !== 'string') return 'processing'
  // A command with a description would be shown by it, and its aim not told.
  const { description: _description, ...input } = asRecord(toolInput) ?? {}
  // Has to come before the switch, which has no case for memory.
  const memoryPhase = MEMORY_PHASES.get(memoryAction(toolName, input))
  if (memoryPhase) return memoryPhase
  const descriptor = describeToolUse(toolName, input)
  switch (descriptor.kind) {
    case 'file':
      return descriptor.action === 'read' ? 'reading-file' : 'saving-file'
    case 'fileChange':
      return 'saving-file'
    case 'search':
      return 'searching-files'
    case 'web':
      return descriptor.mode === 'search' ? 'searching' : 'reading-web'
    case 'command':
      // A command without a recognised intent makes the left side undefined, and so becomes
      // "processing".
      return (descriptor.intent && INTENT_PHASES[descriptor.intent.action]) ?? 'processing'
    default:
      return 'processing'
  }
}

/** What follows once the call has its result. */
export function publicToolResultPhase(phase: WorkingPhase): WorkingPhase {
  // The suffix covers every memory phase, "reviewing-memory" included, which maps to itself. The
  // other reviewing phases do not: "reviewing-files" would become "processing", so apply this once
  // per call.
  if (phase.endsWith('-memory')) return 'reviewing-memory'
  if (phase === 'reading-file' || phase === 'saving-file' || phase === 'searching-files') return 'reviewing-files'
  if (phase === 'reading-web' || phase === 'searching') return 'reviewing-sources'
  return phase === 'testing' || phase === 'checking' ? 'reviewing-checks' : 'processing'
}

/**
 * Holds two waiting states that are not in WORKING_PHASE_KEYS, which is why the check below takes
 * any string. An unknown phase counts as having a subject.
 */
const WITHOUT_SUBJECT = new Set([
  'compacting',
  'processing',
  'thinking',
  'replying',
  'waiting-input',
  'waiting-approval',
])
export const hasPublicWorkingSubject = (phase: string): boolean => !WITHOUT_SUBJECT.has(phase)
