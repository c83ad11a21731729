/*
 * Builds what a plan card shows beside the plan: an outline of its headings, a short form of the
 * file path and a summary of the decision. Headings are searched only outside fenced blocks, each
 * with the first text below it. The evidence function cuts the outline to the wanted length but
 * counts over all of it, so the overflow and the summary stay right.
 */
import { cutUnits } from 'tamber-shared/cut-text'
import { memoizedTranslation } from '@/i18n/presentation-localizer'
import type { DecisionSummary } from './permission-presentation'

/** A heading of a plan, as its table of contents lists it. */
export interface PlanOutlineItem {
  /**
   * Made from the line number, which keeps headings with the same title apart.
   */
  id: string
  title: string
  level: number
  /** From 1. */
  line: number
  /** The first words below it. */
  preview: string
}

const MAX_PREVIEW = 80
/**
 * Captures just three marks, so a longer fence, or one with a language after it, compares equal to
 * a plain one.
 */
const FENCE = /^\s{0,3}(`{3}|~{3})/

/** The lines that stand in no fenced block. */
function linesOutsideFences(plan: string): { text: string; line: number }[] {
  // The mark that opened the current block, or null outside. Only the same mark closes it: '~~~'
  // inside a backtick block is content. A block that is never closed hides the rest of the plan.
  let fence: string | null = null
  return plan.split(/\r?\n/).flatMap((text, index) => {
    const mark = FENCE.exec(text)?.[1] ?? null
    if (mark && fence === null) fence = mark
    else if (fence === null) return [{ text, line: index + 1 }]
    else if (mark === fence) fence = null
    return []
  })
}

export function extractPlanOutline(plan: string): PlanOutlineItem[] {
  // Blank lines go only after the numbering, so line numbers still fit the plan while the next
  // entry is always one with words.
  const lines = linesOutsideFences(plan).filter(({ text }) => text.trim() !== '')
  return lines.flatMap(({ text, line }, at) => {
    // Three levels are listed. '#### deep' doesn't match, which leaves an empty title, and the
    // line is dropped.
    const [, marks = '', words = ''] = /^(#{1,3})\s+(\S.*)$/.exec(text) ?? []
    // Closing marks are removed only after a space: 'Title ##' becomes 'Title', but 'C#' stays.
    const title = words
      .trimEnd()
      .replace(/\s+#+$/, '')
      .trim()
    if (!title) return []
    const below = lines[at + 1]?.text ?? ''
    // A heading of any level directly below means that this one has no text of its own.
    const start = /^#{1,6}\s/.test(below) ? '' : below.trim()
    const preview = start.length > MAX_PREVIEW ? `${cutUnits(start, MAX_PREVIEW)}...` : start
    return [{ id: `plan-heading-${line}`, title, level: marks.length, line, preview }]
  })
}

const text = (key: string, values?: Record<string, unknown>) =>
  memoizedTranslation(`interaction.presentation.plan.${key}`, values)

export function buildPlanReviewDecisionSummary(facts: {
  outlineCount: number
  hasFilePath: boolean
  edited: boolean
}): DecisionSummary {
  const { outlineCount, hasFilePath, edited } = facts
  const outline = outlineCount > 0 ? text('outlineCount', { count: outlineCount }) : text('noOutline')
  return {
    title: text(edited ? 'editedTitle' : 'approveTitle'),
    detail: `${outline} · ${text(hasFilePath ? 'hasFile' : 'noFile')}`,
  }
}

export interface PlanReviewEvidencePresentation {
  compactPath: string | null
  fileName: string | null
  filePath: string | null
  hasPlanText: boolean
  outlineItems: PlanOutlineItem[]
  outlineOverflowCount: number
  outlineTotalCount: number
  summary: DecisionSummary
}

const MAX_PATH = 42
const MAX_SEGMENT = 36

function compactPathOf(path: string, fileName: string): string {
  if (path.length <= MAX_PATH) return path
  // A long name keeps its end, where the extension stands. Both forms come to at most 39
  // characters, within MAX_PATH.
  return fileName.length >= MAX_SEGMENT ? `...${fileName.slice(-MAX_SEGMENT)}` : `.../${fileName}`
}

export function buildPlanReviewEvidencePresentation(input: {
  plan: string
  filePath?: string | null
  edited: boolean
  maxOutlineItems?: number
}): PlanReviewEvidencePresentation {
  const { plan, edited, maxOutlineItems = 3 } = input
  const outline = extractPlanOutline(plan)
  // A fraction is rounded down. A negative number counts as 0, as slice would otherwise count from
  // the end.
  const outlineItems = outline.slice(0, Math.max(0, Math.floor(maxOutlineItems)))
  const filePath = input.filePath?.trim() || null
  // Splits at both kinds of slash and takes the last part that isn't empty: '/a/b/' gives 'b'. A
  // path of slashes alone has no such part and stands for itself.
  const fileName = filePath && (filePath.split(/[/\\]+/).findLast(Boolean) ?? filePath)
  return {
    compactPath: filePath && fileName && compactPathOf(filePath, fileName),
    fileName,
    filePath,
    hasPlanText: plan.trim() !== '',
    outlineItems,
    outlineOverflowCount: outline.length - outlineItems.length,
    outlineTotalCount: outline.length,
    summary: buildPlanReviewDecisionSummary({ outlineCount: outline.length, hasFilePath: filePath !== null, edited }),
  }
}
