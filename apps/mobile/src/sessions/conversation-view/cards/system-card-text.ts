import { memoizedTranslation as text } from '@/i18n/presentation-localizer'
import { asRecord, own, readName, readText, type UnknownRecord } from '@/lib/read-record'

export interface SystemCardText {
  title: string
  subtitle?: string
  body?: string
  rows: { label: string; value: string }[]
}

const KNOWN = new Set([
  ...['compact', 'context-rebuild', 'goal-complete', 'goal-resumed', 'help', 'context', 'cost', 'pwd', 'status', 'cmd'],
])
const firstOf = (data: UnknownRecord, ...names: string[]) =>
  names.map((name) => readName(own(data, name))).find((value) => value?.trim()) ?? undefined

/** The words of a card that the system put into a conversation. */
export function formatMobileSystemCard(type: string, data: UnknownRecord): SystemCardText {
  const title = text(`message.systemCard.title.${KNOWN.has(type) ? type : 'other'}`)
  const body = firstOf(data, 'detail', 'summary', 'output', 'message', 'goal', 'error')
  if (type === 'help') {
    const commands = Array.isArray(data.commands) ? data.commands.map(asRecord) : []
    const rows = commands.flatMap((command) => {
      const name = readName(command?.name)
      return name ? [{ label: `/${name}`, value: readText(command?.description) ?? '' }] : []
    })
    return { title, rows }
  }
  const fields: Record<string, readonly string[]> = {
    pwd: ['workingDir'],
    cmd: ['command'],
    status: ['title', 'sessionStatus', 'agent', 'model', 'permissionMode'],
  }
  const rows = (fields[type] ?? []).flatMap((field) => {
    const value = readName(own(data, field))
    return value ? [{ label: text(`message.systemCard.field.${field}`), value }] : []
  })
  return { title, rows, ...(body && { body }) }
}
