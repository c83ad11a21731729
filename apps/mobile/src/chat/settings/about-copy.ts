import type { BotGroupChatData } from 'tamber-shared/bot-groups/chat-data'

export interface AboutFields {
  name: string
  topic: string
  description: string
}
/** What the user edits, with what stood there when they began. */
export interface AboutCopy extends AboutFields {
  from: AboutFields
  revision: number | undefined
  /** Its last save was refused: the next one is made against the group as it is then. */
  failed: boolean
}

const FIELDS = ['name', 'topic', 'description'] as const

export function beginAboutCopy({ name, topic = '', description = '', revision }: BotGroupChatData): AboutCopy {
  const from = { name, topic, description }
  return { ...from, from, revision, failed: false }
}

/** Only what the user changed: what somebody else changed meanwhile stays. Null when there is nothing to save. */
export function aboutUpdate(copy: AboutCopy, group: Pick<BotGroupChatData, 'revision'> & Partial<AboutFields>) {
  // A group keeps its name when the field is left empty.
  const isChanged = (field: (typeof FIELDS)[number]) =>
    copy[field].trim() !== copy.from[field].trim() && (field !== 'name' || copy.name.trim() !== '')
  const changed = FIELDS.filter(isChanged)
  if (changed.length === 0) return null
  const fields = Object.fromEntries(changed.map((field) => [field, copy[field].trim()]))
  // Others may have changed the rest. Where they changed the same, the user is told first.
  const isContested = changed.some((field) => (group[field] ?? '') !== copy.from[field])
  return { ...fields, expectedRevision: copy.failed || !isContested ? group.revision : copy.revision }
}
