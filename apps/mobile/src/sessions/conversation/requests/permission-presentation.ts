/*
 * Prepares the texts of a permission card from one request. Title, risk and code all derive from
 * the same description of the action, so the text tested for risk is also the text shown.
 * buildPermissionReviewPresentation gathers them, adds what the metadata says about the source and
 * the automatic review, and lets the risk shape the summary.
 */
import type { InteractionRequest } from 'tamber-shared/records'
import { memoizedTranslation } from '@/i18n/presentation-localizer'
import { asRecord, readFitting, readName } from '@/lib/read-record'
import { permissionToolName } from './pending-interaction'
import { describePermissionAction } from './permission-action'

export interface DecisionSummary {
  title: string
  detail: string
}
export interface PermissionReviewPresentation {
  autoReviewUnavailable: boolean
  autoReviewReason: string | null
  /** Who asked, when the request came through a messaging platform. */
  sourceDescription?: string
  canAlwaysAllow: boolean
  code: string
  description: string | null
  riskSummary: string | null
  summary: DecisionSummary
  title: string
  toolName: string
}

const text = (key: string, values?: Record<string, unknown>) =>
  memoizedTranslation(`interaction.presentation.permission.${key}`, values)
const toolNameOfRequest = (request: InteractionRequest) => permissionToolName(request) ?? 'Tool'
/**
 * Input that is no record is described as empty rather than refused.
 */
const actionOf = (request: InteractionRequest) =>
  describePermissionAction(toolNameOfRequest(request), asRecord(request.input) ?? {})

export function permissionTitle(request: InteractionRequest): string {
  const toolName = toolNameOfRequest(request)
  // These two tools are recognised by name alone, before the action is looked at.
  if (toolName === 'write_stdin') return text('titleStdin')
  if (toolName === 'mcp_url')
    return text('titleMcpUrl', { server: String(asRecord(request.input)?.serverName ?? 'MCP') })
  const { kind, subject } = actionOf(request)
  // Only MCP calls and unknown tools reach the default branch. For the other kinds the title is
  // fixed, so a title sent with the request can't replace it.
  switch (kind) {
    case 'plugin':
      return text('titlePlugin', { plugin: subject })
    case 'command':
      return text('titleCommand')
    case 'file-read':
      return text('titleFileRead')
    case 'file-write':
      return text('titleFileWrite')
    case 'browser':
      return text('titleBrowser')
    default: {
      // Reads the name again because toolNameOfRequest would already have put 'Tool' in place of a
      // missing one.
      const tool = readName(request.displayName) ?? subject ?? permissionToolName(request) ?? 'tool'
      return readName(request.title) ?? text('title', { tool })
    }
  }
}

/** At the start of a command, of a later one in the same line, or of a later line. */
const RISKY =
  /(?:^|[;&|\r\n][^\S\r\n]*)(?:sudo\b|rm\s+-[^\n;|&]*r|git\s+reset\s+--hard\b|git\s+push\b|(?:curl|wget)\b[^\n|]*\|\s*(?:sh|bash)\b|ch(?:mod|own)\s+-R\b|pkill\b|killall\b)/i

/**
 * Position matters: in 'echo ok && sudo reboot' the word follows a separator and is marked, in
 * 'echo sudo' it is a mere argument. For 'rm' any 'r' after the dash and before the next separator
 * counts, so 'rm -f ./dir' is marked too.
 */
export function permissionRiskSummary(request: InteractionRequest): string | null {
  const { kind, preview } = actionOf(request)
  // The pattern looks at the very start, so leading white space has to go first. Command previews
  // are never cut, which puts a long command's end under the test as well.
  return kind === 'command' && RISKY.test(preview.trim()) ? text('risk') : null
}

export function buildPermissionDecisionSummary(facts: {
  riskSummary: string | null
  canAlwaysAllow: boolean
  toolName: string
}): DecisionSummary {
  // The risk comes first: a risky request gets the warning even if it could be allowed for the
  // session.
  if (facts.riskSummary) return { title: text('highRiskTitle'), detail: text('highRiskDetail') }
  const title = text(facts.canAlwaysAllow ? 'sessionAllowTitle' : 'allowTitle')
  return { title, detail: text('tool', { tool: facts.toolName }) }
}

/** The source stands on a line of its own in the card. */
function withoutSource(description: string | null, source: string | null): string | null {
  // With the source 'Ann', 'Ann' alone gives null and 'Ann\n\nSend it' gives 'Send it'. 'Anna'
  // stays whole, because no blank line follows the source.
  if (!source || !description?.startsWith(source)) return description
  const rest = description.slice(source.length)
  if (rest === '') return null
  return rest.startsWith('\n\n') ? rest.slice(2) || null : description
}

export function buildPermissionReviewPresentation(request: InteractionRequest): PermissionReviewPresentation {
  const metadata = asRecord(request.metadata)
  // Only a literal true counts. The review's reason is then withheld, even if the metadata carries
  // one.
  const autoReviewUnavailable = metadata?.autoReviewUnavailable === true
  const source = readName(metadata?.imSourceDescription)
  // One suggestion aimed at the session is enough. This stays true for a risky command;
  // buildMobilePermissionCardState is what hides the button then.
  const canAlwaysAllow = readFitting(request.suggestions, asRecord).some(({ destination }) => destination === 'session')
  const riskSummary = permissionRiskSummary(request)
  const toolName = toolNameOfRequest(request)
  return {
    autoReviewUnavailable,
    autoReviewReason: autoReviewUnavailable ? null : readName(metadata?.autoReviewReason),
    ...(source && { sourceDescription: source }),
    canAlwaysAllow,
    code: actionOf(request).preview,
    description: withoutSource(readName(request.description), source),
    riskSummary,
    summary: buildPermissionDecisionSummary({ riskSummary, canAlwaysAllow, toolName }),
    title: permissionTitle(request),
    toolName,
  }
}
