import { parseWispCardForm, type WispCardFormField } from 'tamber-shared/card-forms'
import { type MailCard, parseMailCard } from 'tamber-shared/mail/mail-card'
import { asRecord, readFitting, readInteger, readOneOf, readText } from '@/lib/read-record'

const PR_STATES = ['open', 'draft', 'merged', 'closed'] as const
const PR_CHECKS = ['total', 'failed', 'passed', 'pending', 'skipped'] as const
export type PluginPrState = (typeof PR_STATES)[number]

/** A button or link of a plugin's card. */
export interface PluginCardItem {
  id: string
  label: string
  disabled: boolean
  /** Asks for a text before it is sent, in these words. */
  prompt?: string
  /** Sends the card's form. */
  submit: boolean
  url?: string
  primary: boolean
  /** The link leads to a pull request. */
  prState?: PluginPrState
  toggle?: { on: boolean; title: string; hint?: string }
}
/** How a pull request stands, or words for a computer that doesn't know. */
export interface PrStatusSlot {
  key: string
  fallback: string[]
  status?: {
    status: PluginPrState
    unresolvedCount: number | null
    checks: Record<(typeof PR_CHECKS)[number], number> | null
    mergeState?: string | null
    reviewDecision?: string | null
  }
}
export interface PluginCardData {
  pluginId: string
  revision: string
  items: PluginCardItem[]
  form: WispCardFormField[] | null
  /** The card is a draft that can be sent. */
  mail: MailCard | null
  /** Files can be attached to it from here. */
  takesFiles: boolean
  prStatus: PrStatusSlot[]
  /** Takes each change of the form as it is made. */
  changeAction?: string
  live?: string
  /** The task may go into the archive once its user has seen this and left. */
  archivesTask: boolean
}
const MAX_ITEMS = 64
const MAX_SLOTS = 4
const isOptionalFlag = (value: unknown) => value === undefined || typeof value === 'boolean'
const isOptionalText = (value: unknown) => value === undefined || typeof value === 'string'

/** Null for what is no card with controls, and for a mail that can't be understood whole. */
export function parsePluginCardData(value: unknown): PluginCardData | null {
  const data = asRecord(value)
  const pluginId = readText(data?.pluginId)
  const revision = readText(data?.revision)
  if (!data || pluginId === null || revision === null || data.legacyMail === true) return null
  const mail = data.mail === undefined ? null : parseMailCard(data.mail)
  if (data.mail !== undefined && !mail) return null
  if (!Array.isArray(data.items) || data.items.length > MAX_ITEMS) return null
  const live = readText(data.live, 64)
  return {
    ...{ pluginId, revision, items: readFitting(data.items, readItem), mail, takesFiles: data.mailUpload === true },
    prStatus: Array.isArray(data.prStatus) ? readFitting(data.prStatus.slice(0, MAX_SLOTS), readSlot) : [],
    form: parseWispCardForm(data.form) ?? mail?.fields ?? null,
    ...(typeof data.changeAction === 'string' && { changeAction: data.changeAction }),
    ...(live && { live }),
    archivesTask: asRecord(data.taskArchive)?.auto === true,
  }
}

function readItem(value: unknown): PluginCardItem | null {
  const item = asRecord(value)
  const id = readText(item?.id)
  const label = readText(item?.label, 2_048)
  if (!item || id === null || label === null || typeof item.disabled !== 'boolean') return null
  if (![item.submit, item.primary].every(isOptionalFlag) || ![item.url, item.prompt].every(isOptionalText)) return null
  const prState = item.prState === undefined ? undefined : readOneOf(item.prState, PR_STATES)
  const toggle = asRecord(item.toggle)
  const title = readText(toggle?.title, 200)
  if (prState === null || (item.toggle !== undefined && (typeof toggle?.on !== 'boolean' || title === null)))
    return null
  const hint = readText(toggle?.hint, 400)
  return {
    ...{ id, label, disabled: item.disabled, submit: item.submit === true, primary: item.primary === true },
    ...(typeof item.prompt === 'string' && { prompt: item.prompt }),
    ...(typeof item.url === 'string' && { url: item.url }),
    ...(prState && { prState }),
    ...(toggle && { toggle: { on: toggle.on === true, title: title ?? '', ...(hint && { hint }) } }),
  }
}

function readSlot(value: unknown): PrStatusSlot | null {
  const slot = asRecord(value)
  const key = readText(slot?.key)
  if (key === null || !Array.isArray(slot?.fallback)) return null
  const known = asRecord(slot.status)
  const status = known?.ok === true ? readOneOf(known.status, PR_STATES) : null
  const counts = asRecord(known?.checks)
  const checks = PR_CHECKS.map((name) => [name, readInteger(counts?.[name], 0)] as const)
  const optional = (name: 'mergeState' | 'reviewDecision') =>
    known && Object.hasOwn(known, name) ? { [name]: readText(known[name]) } : {}
  return {
    ...{ key, fallback: readFitting(slot.fallback, (text) => readText(text, 200)).slice(0, 8) },
    ...(status && {
      status: {
        ...{ status, unresolvedCount: readInteger(known?.unresolvedCount, 0) },
        checks: checks.every(([, count]) => count !== null)
          ? (Object.fromEntries(checks) as NonNullable<PrStatusSlot['status']>['checks'])
          : null,
        ...optional('mergeState'),
        ...optional('reviewDecision'),
      },
    }),
  }
}
