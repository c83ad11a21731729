import { parseWispCardForm, type WispCardFormField } from 'tamber-shared/card-forms'
import { type MailCard, parseMailCard } from 'tamber-shared/mail-card'
import { asRecord, readFitting, readText } from '@/lib/read-record'

/** A button or link of a plugin's card. */
export interface PluginCardItem {
  id: string
  label: string
  disabled: boolean
  /** Asks for a text before it is sent. */
  prompt: boolean
  /** Sends the card's form. */
  submit: boolean
  url?: string
  primary: boolean
  toggle?: { on: boolean; title: string; hint?: string }
}
export interface PluginCardData {
  pluginId: string
  revision: string
  items: PluginCardItem[]
  form: WispCardFormField[] | null
  /** The card is a draft that can be sent. */
  mail: MailCard | null
  /** Takes each change of the form as it is made. */
  changeAction?: string
  live?: string
  /** The task may go into the archive once its user has seen this and left. */
  archivesTask: boolean
}
const MAX_ITEMS = 64
const isOptionalFlag = (value: unknown) => value === undefined || typeof value === 'boolean'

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
    ...{ pluginId, revision, items: readFitting(data.items, readItem), mail },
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
  if (![item.prompt, item.submit, item.primary].every(isOptionalFlag)) return null
  if (item.url !== undefined && typeof item.url !== 'string') return null
  const toggle = asRecord(item.toggle)
  const title = readText(toggle?.title, 200)
  if (item.toggle !== undefined && (typeof toggle?.on !== 'boolean' || title === null)) return null
  const hint = readText(toggle?.hint, 400)
  return {
    ...{ id, label, disabled: item.disabled, prompt: item.prompt === true, submit: item.submit === true },
    ...{ primary: item.primary === true, ...(item.url !== undefined && { url: item.url }) },
    ...(toggle && { toggle: { on: toggle.on === true, title: title ?? '', ...(hint && { hint }) } }),
  }
}
