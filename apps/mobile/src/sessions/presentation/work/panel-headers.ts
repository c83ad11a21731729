import { memoizedTranslation as text } from '@/i18n/presentation-localizer'
import { formatDuration } from '../../conversation/work/duration-text'
import { describeToolRow, isToolRunning, type ToolRow } from '../tools/tool-row'
import { mobileToolRowWording, type ToolRowWording } from '../tools/tool-row-wording'
import { aggregateToolSummaryVerbs } from '../tools/tool-summary-verbs'

/** The header of a panel that folds. */
export interface PanelHeaderPresentation {
  chevronPosition: 'leading' | 'trailing'
  chevronSize: number
  defaultExpanded: boolean
  iconSize: number
  summaryCount: number
  subtitle: string | null
  title: string
  variant: 'plain' | 'card'
}
export interface ToolGroupPresentation {
  header: PanelHeaderPresentation
  title: string
  hasRunning: boolean
}
export interface TodoCardPresentation {
  activeContent?: string
  completed: number
  defaultExpanded: true
  header: PanelHeaderPresentation
  title: string
  total: number
}

export interface WorkGroupPresentation {
  header: PanelHeaderPresentation
  subtitle: string
  title: string
}

const plainHeader = (title: string): PanelHeaderPresentation => ({
  ...{ chevronPosition: 'trailing', chevronSize: 14, defaultExpanded: false, iconSize: 14 },
  ...{ summaryCount: 0, subtitle: null, title, variant: 'plain' },
})

/**
 * Limits the verbs that are named, not the tool calls. With seven entries, five are named and rest
 * is 2, so the title closes with the "more" text for a count of 2.
 */
const MAX_NAMED_VERBS = 5

function groupTitle(tools: readonly ToolRow[]): string {
  const verbs = aggregateToolSummaryVerbs(tools.map(describeToolRow))
  const parts = verbs
    .slice(0, MAX_NAMED_VERBS)
    .map(({ verb, count }) => text(`chat.agentActions.part.${verb}`, { count }))
  const rest = verbs.length - parts.length
  if (rest > 0) parts.push(text('chat.agentActions.more', { count: rest }))
  // The last part may be the "more" text, and it too gets the closing separator. A single part
  // leaves the list empty after the pop and stands alone; no parts at all give an empty title.
  const last = parts.pop() ?? ''
  const title =
    parts.length > 0
      ? parts.join(text('chat.agentActions.separator')) + text('chat.agentActions.lastSeparator') + last
      : last
  // Destructuring a string takes a whole code point, so a first character of two UTF-16 units is
  // not cut in half by the slice below.
  const [first = ''] = title
  return first.toUpperCase() + title.slice(first.length)
}

export function summarizeToolGroupPresentation(
  { tools }: { tools: readonly ToolRow[] },
  {
    wording = mobileToolRowWording,
    isSessionStreaming,
  }: { wording?: ToolRowWording; isSessionStreaming?: boolean } = {},
): ToolGroupPresentation {
  // An empty group title falls back to the "use" verb and the first tool's label. The filter drops
  // a missing label, so no stray space is left.
  const title = groupTitle(tools) || [wording.verb('use'), tools[0]?.label].filter(Boolean).join(' ')
  return {
    header: plainHeader(title),
    title,
    hasRunning: tools.some((tool) => isToolRunning(tool, isSessionStreaming)),
  }
}

export function summarizeTodoCardPresentation(item: {
  todos: readonly { content: string; status: string }[]
}): TodoCardPresentation {
  const { todos } = item
  const total = todos.length
  const completed = todos.filter(({ status }) => status === 'completed').length
  const activeContent = (todos.find(({ status }) => status === 'in_progress') ?? todos.at(-1))?.content
  // One of three done with "Write tests" in progress reads "1/3 · Write tests"; an empty list
  // reads "0/0".
  const title = `${completed}/${total}${activeContent ? ` · ${activeContent}` : ''}`
  const header: PanelHeaderPresentation = {
    ...{ chevronPosition: 'leading', chevronSize: 14, defaultExpanded: true, iconSize: 16 },
    ...{ summaryCount: total, subtitle: null, title, variant: 'card' },
  }
  return {
    ...(activeContent !== undefined && { activeContent }),
    completed,
    defaultExpanded: true,
    header,
    title,
    total,
  }
}

/**
 * Any status outside the two known ones, such as "cancelled", becomes "pending".
 */
export function todoStatusPresentation(status: string): { status: 'completed' | 'in_progress' | 'pending' } {
  return { status: status === 'completed' || status === 'in_progress' ? status : 'pending' }
}

export function summarizeWorkGroupPresentation(group: {
  isStreaming: boolean
  durationMs?: number
}): WorkGroupPresentation {
  const title = workGroupTitle(group)
  return { header: plainHeader(title), subtitle: '', title }
}

/**
 * Streaming outranks a duration that is already there. The check is against undefined, so 0 ms
 * still counts as a duration.
 */
function workGroupTitle({ isStreaming, durationMs }: { isStreaming: boolean; durationMs?: number }): string {
  if (isStreaming) return text('chat.workGroup.working')
  return durationMs === undefined
    ? text('chat.workGroup.workDetails')
    : text('chat.workGroup.worked', { duration: formatDuration(durationMs) })
}
