import type { MailSummary } from './mail-message'

export type MailThreadRow =
  | { type: 'mail'; summary: MailSummary }
  /** Mails that nobody has asked for yet. */
  | { type: 'gap'; hidden: MailSummary[] }

const SHORT = 6
const AROUND = 2

/** A long thread shows its beginning, its end and what surrounds the opened mail. */
export function mailThreadRows(
  mails: readonly MailSummary[],
  openedId: string,
  revealed: ReadonlySet<string>,
): MailThreadRow[] {
  const openedAt = mails.findIndex(({ messageId }) => messageId === openedId)
  const rows: MailThreadRow[] = []
  mails.forEach((summary, at) => {
    const isEdge = at === 0 || at >= mails.length - AROUND
    const isNear = Math.abs(at - openedAt) <= AROUND
    const last = rows.at(-1)
    if (mails.length <= SHORT || isEdge || isNear || revealed.has(summary.messageId))
      rows.push({ type: 'mail', summary })
    else if (last?.type === 'gap') last.hidden.push(summary)
    else rows.push({ type: 'gap', hidden: [summary] })
  })
  return rows
}
