/*
 * Summarizes a context report of unknown shape as one detail line and a list of rows. The total,
 * size and cost are read first; the size then serves both the overall percentage and each
 * category's share. Rows come out in the order in which they are added, with those of the text
 * estimate last. Fields that are missing or hold no tokens mostly leave no row, so a sparse report
 * gives a short list and not an error.
 */
import { messageContentToPreview } from 'tamber-shared/conversation/message-text'
import { joinParts, presentationText, type TextSource } from '@/labels/presentation-text'
import { asRecord, own, readFitting, readName, readNumber, type UnknownRecord } from '@/lib/read-record'
import { formatNumber } from './number-texts'

export interface UsageSummaryRow {
  label: string
  value: string
}
export interface ContextUsageSummary {
  title: string
  detail: string
  rows: UsageSummaryRow[]
}

const KEY = 'session.presentation.controls.context'
const MAX_NAMES = 3

const recordsOf = (value: unknown): UnknownRecord[] => readFitting(value, asRecord)
/** The first that is there decides, also when it is no number. */
const firstNumber = (record: UnknownRecord, ...names: string[]) =>
  readNumber(names.map((name) => record[name]).find((value) => value != null))
/**
 * Null for zero or less, which is what makes empty entries drop out of the rows further down.
 */
const tokensText = (tokens: number | null) => (tokens !== null && tokens > 0 ? `${formatNumber(tokens)} tokens` : null)

/** How full an agent's context is, and with what. */
export function summarizeContextUsage(usage: unknown, texts?: TextSource): ContextUsageSummary {
  const text = (name: string, fallback: string) => presentationText(texts, `${KEY}.${name}`, fallback)
  const title = text('title', 'Context usage')
  const report = asRecord(usage)
  if (!report) return { title, detail: text('unavailable', '暂无上下文数据'), rows: [] }
  const total = firstNumber(report, 'totalTokens', 'contextTokens')
  const size = firstNumber(report, 'rawMaxTokens', 'maxTokens', 'maxContextTokens', 'contextWindow')
  const cost = firstNumber(report, 'costUsd', 'totalCostUsd')
  // With 50,000 of 200,000 tokens and a cost of 0.0123 the parts are "50,000 / 200,000 tokens",
  // "25%" and "$0.0123".
  const detail = joinParts([
    total !== null && `${formatNumber(total)}${size === null ? '' : ` / ${formatNumber(size)}`} tokens`,
    usedPercent(report, total, size),
    cost !== null && `$${cost.toFixed(4)}`,
  ])
  // When none of the three parts is known, the detail falls back to a preview made from the report
  // itself.
  return {
    title,
    detail: detail || messageContentToPreview(report),
    rows: [...contextRows(report, size), ...summarizeContextTextEstimate(report.textEstimate, texts)],
  }
}

/**
 * Tries the reported figures first and computes one only when there is none.
 */
function usedPercent(report: UnknownRecord, total: number | null, size: number | null): string | null {
  const share = readNumber(report.percent)
  // `percent` may be a fraction or a percentage: 0.42 and 42 both give "42%", and exactly 1 counts
  // as the whole, "100%".
  if (share !== null) return `${Math.round(share > 1 ? share : share * 100)}%`
  const percentage = firstNumber(report, 'percentage', 'contextPercent')
  // These two fields are taken as percentages as they stand, so 0.4 rounds to "0%" here.
  if (percentage !== null) return `${Math.round(percentage)}%`
  // The size must be above zero, or the division would give Infinity or NaN.
  return total !== null && size !== null && size > 0 ? `${Math.round((total / size) * 100)}%` : null
}

const CATEGORY_LABELS: Record<string, string> = {
  '[ANT-ONLY] System tools': 'System tools',
  'MCP tools (deferred)': 'MCP tools deferred',
  'System tools (deferred)': 'System tools deferred',
}
/**
 * The order of the keys is the order of the rows.
 */
const MESSAGE_PARTS = {
  userMessageTokens: 'User messages',
  assistantMessageTokens: 'Assistant messages',
  toolCallTokens: 'Tool calls',
  toolResultTokens: 'Tool results',
  attachmentTokens: 'Attachments',
  redirectedContextTokens: 'Redirected context',
  unattributedTokens: 'Unattributed',
}
const API_PARTS = {
  input_tokens: 'API input',
  cache_creation_input_tokens: 'Cache create',
  cache_read_input_tokens: 'Cache read',
  output_tokens: 'API output',
}

/**
 * The helpers below all push into the same `rows`, so moving a call moves its rows on the screen.
 */
function contextRows(report: UnknownRecord, size: number | null): UsageSummaryRow[] {
  const rows: UsageSummaryRow[] = []
  // The one gate into the list: a null or empty value adds no row.
  const add = (label: string, value: string | null) => value && rows.push({ label, value })
  // One row for a whole list. Five tools of 100 tokens each give "500 tokens", "5 items" and the
  // first three names.
  const addList = (label: string, items: unknown, nameOf: (item: UnknownRecord) => string, fields = ['tokens']) => {
    const list = recordsOf(items)
    if (list.length === 0) return
    // An item without a readable figure adds 0 here but is still counted among the items.
    const sum = list.flatMap((item) => fields.map((field) => readNumber(item[field]) ?? 0)).reduce((a, b) => a + b, 0)
    // Unnamed items are filtered out before the cut, so that they do not take up one of the three
    // places.
    const names = list.map(nameOf).filter(Boolean).slice(0, MAX_NAMES).join(', ')
    add(label, joinParts([tokensText(sum), `${list.length} items`, names]))
  }
  // Unlike a list, a record that is there gets its row even at "0 / 0"; a missing count reads as
  // 0.
  const addCounted = (label: string, value: unknown, kind: string, names = '') => {
    const record = asRecord(value)
    if (!record) return
    const counts = `${readNumber(record[`included${kind}`]) ?? 0} / ${readNumber(record[`total${kind}`]) ?? 0}`
    add(label, joinParts([counts, tokensText(readNumber(record.tokens)), names]))
  }
  // A missing record needs no check of its own: each field then reads as undefined and adds
  // nothing.
  const addParts = (value: unknown, labels: Record<string, string>) => {
    const record = asRecord(value)
    for (const [field, label] of Object.entries(labels)) add(label, tokensText(readNumber(record?.[field])))
  }
  const named = (item: UnknownRecord) => readName(item.name) ?? ''
  const joined = (item: UnknownRecord, ...names: string[]) => joinParts(names.map((name) => readName(item[name])))

  add('model', readName(report.model))
  for (const category of recordsOf(report.categories)) {
    const tokens = readNumber(category.tokens) ?? 0
    const name = named(category) || 'category'
    // 3,000 tokens in a size of 200,000 give "1.5%"; without a usable size the share is left out.
    const share = size !== null && size > 0 && `${((tokens / size) * 100).toFixed(1)}%`
    const value = joinParts([tokensText(tokens), share, category.isDeferred === true && 'deferred'])
    // A category without tokens gets no row, not even when it is deferred.
    if (tokens > 0) add(readName(own(CATEGORY_LABELS, name)) ?? name, value)
  }
  addList('MCP tools', report.mcpTools, (tool) => {
    // A server and a tool make "server/tool"; if one of them is missing, the other stands without
    // a slash.
    const path = [tool.serverName, tool.name].flatMap((part) => readName(part) ?? []).join('/')
    // Only an explicit false marks a tool as deferred; a report that does not say leaves it
    // unmarked.
    return path && tool.isLoaded === false ? `${path} deferred` : path
  })
  addList('System tools', report.systemTools, named)
  addList('Deferred tools', report.deferredBuiltinTools, named)
  addList('System prompt', report.systemPromptSections, named)
  addList('Memory files', report.memoryFiles, (file) => {
    const path = readName(file.path) ?? ''
    // Splits at both kinds of slash and takes the last part that is not empty, so "/a/b/" gives
    // "b". A path of slashes alone is shown as it is.
    return joinParts([path.split(/[/\\]/).findLast(Boolean) ?? path, readName(file.type)])
  })
  addList('Custom agents', report.agents, (agent) => joined(agent, 'agentType', 'source'))
  // Cut here because `addCounted` takes its names ready-made; the counts come from the report's
  // own fields, not from this list.
  const skills = recordsOf(asRecord(report.skills)?.skillFrontmatter).slice(0, MAX_NAMES)
  addCounted('Skills', report.skills, 'Skills', skills.map((skill) => joined(skill, 'name', 'source')).join(', '))
  addCounted('Slash commands', report.slashCommands, 'Commands')
  const messages = asRecord(report.messageBreakdown)
  addParts(messages, MESSAGE_PARTS)
  // The tokens of calls and of results are added up into one sum.
  addList('Tool types', messages?.toolCallsByType, named, ['callTokens', 'resultTokens'])
  addList('Attachment types', messages?.attachmentsByType, named)
  addParts(report.apiUsage, API_PARTS)
  return rows
}

/**
 * Also the list of sources that are accepted: an item whose source has no entry here is dropped
 * below.
 */
const ESTIMATE_SOURCES: Record<string, string> = {
  delivery: 'Answer delivery',
  host: 'Zephyn instructions',
  plugins: 'Plugin catalogue',
  memoryRules: 'Memory instructions',
  memoryIndex: 'Memory index',
  profile: 'Dedoz profile',
  user: 'User instructions',
  directories: 'Additional directories',
  native: 'Pi instructions',
  skills: 'Skill catalogue',
  project: 'Project instructions',
  tools: 'Tool definitions',
  messages: 'Conversation text',
  other: 'Other instructions',
}
const ESTIMATE_NOTE =
  'Estimated from current text, not model tokenization. Excludes images and provider formatting; does not add up to the native total.'

/** Where the model's provider counts nothing, the computer measures the texts. */
export function summarizeContextTextEstimate(estimate: unknown, texts?: TextSource): UsageSummaryRow[] {
  const record = asRecord(estimate)
  // Items measured in some other way, or in none that is named, give no rows at all.
  if (record?.method !== 'text-heuristic') return []
  const text = (name: string, fallback: string) => presentationText(texts, `${KEY}.estimate.${name}`, fallback)
  const rows = recordsOf(record.items).flatMap((item) => {
    const source = readName(item.source) ?? ''
    const label = readName(own(ESTIMATE_SOURCES, source))
    const tokens = tokensText(readNumber(item.tokens))
    return label && tokens ? { label: text(source, label), value: `≈ ${tokens}` } : []
  })
  // The note heads the estimates and appears only with them, never alone.
  return rows.length === 0
    ? []
    : [{ label: text('title', 'Text estimates'), value: text('note', ESTIMATE_NOTE) }, ...rows]
}
