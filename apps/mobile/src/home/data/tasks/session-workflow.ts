/** How far a task is, as people write it behind the last "·" of its title. */
export interface SessionWorkflow {
  key: string
  label: string
  source: 'title'
  /**
   * Left out when the stage names nobody to wait for, and for labels that no stage knows.
   */
  waitingOn?: 'user' | 'automation' | 'review' | 'merge'
}

/**
 * Order matters, since the first matching pattern wins: "待审核,修复" is awaiting-review, not
 * in-progress.
 */
const STAGES: readonly [key: string, label: RegExp, waitingOn?: SessionWorkflow['waitingOn']][] = [
  ['awaiting-user-decision', /等拍板/, 'user'],
  ['awaiting-acceptance', /待验收/, 'user'],
  ['awaiting-bot', /待\s*bot/i, 'automation'],
  ['awaiting-review', /待人审|待审核/, 'review'],
  ['awaiting-merge', /待合并/, 'merge'],
  ['draft', /draft/i],
  ['in-progress', /修\s*review|修复|处理中/],
  ['completed', /已合并|已关闭|已完成/],
]

export function sessionWorkflowFromTitle(title: string | null | undefined): SessionWorkflow | null {
  const parts = title?.split('·') ?? []
  // "A · B · 待合并" gives "待合并". A title without "·", or with nothing behind the last one, has no
  // workflow.
  const label = parts.length > 1 ? parts.at(-1)?.trim() : ''
  if (!label) return null
  const stage = STAGES.find(([, pattern]) => pattern.test(label))
  if (!stage) {
    // An unknown label becomes its own key, so "On  Hold" gives "title:on-hold", while the label
    // keeps its spelling.
    const words = label.normalize('NFKC').trim().toLowerCase().replace(/\s+/g, '-')
    return { key: `title:${words || 'unknown'}`, label, source: 'title' }
  }
  const [key, , waitingOn] = stage
  return { key, label, source: 'title', ...(waitingOn && { waitingOn }) }
}
