import type { OpenRecord } from 'tamber-shared/records'
import type { RemoteResourceRef } from 'tamber-shared/remote-resource-requests'
import { type Fields, fields } from '../../channels/arguments.ts'
import { Refusal, unknownId } from '../../refusal.ts'

export type Words = string | { fallback: string; translations?: Record<string, string> }
export type Values = Record<string, string | boolean>

export interface PageField {
  id: string
  label: Words
  kind: 'text' | 'multiline' | 'toggle' | 'select'
  required?: boolean
  options?: { value: string; label: Words }[]
}
/** Something that a phone can fill in or press. */
interface PageForm {
  label: Words
  fields?: PageField[]
  values?: Values
  tone?: 'destructive'
  confirmation?: { title: Words; body?: Words; confirmLabel?: Words }
  /** Gives what the phone tells the user, if anything. */
  run(input: Values): Words | undefined | Promise<Words | undefined>
}
export interface PagePanel {
  id: string
  /** By what it holds, unless it says so. */
  primitive?: string
  title?: Words
  text?: string
  form?: PageForm
  list?: { id: string; title: Words; resourceId: string; subtitle?: Words; timestamp?: number }[]
  /** Whatever else its kind of panel tells. */
  more?: OpenRecord
}
/** A page of a companion's profile, as phones draw it. */
export interface ProfilePage {
  display: OpenRecord
  /** Another one after each change. */
  revision: string
  panels: PagePanel[]
  /** What a panel names as its other way out. */
  others?: { id: string; form: PageForm }[]
}

export function pageActions({ panels, others = [] }: ProfilePage): OpenRecord[] {
  return [...panels, ...others].flatMap(({ id, form }) => {
    if (!form) return []
    const { label, fields: inputs = [], tone, confirmation } = form
    return [{ id, label, fields: inputs, ...(tone && { tone }), ...(confirmation && { confirmation }) }]
  })
}

export const pageBlocks = ({ panels }: ProfilePage): OpenRecord[] =>
  panels.map(({ id, primitive, title, text = '', form, list, more }) => ({
    ...{ id, fallbackMarkdown: text, ...(title && { title }) },
    primitive: primitive ?? (form ? 'form' : list ? 'list' : 'markdown'),
    data: { ...more, ...(form && { actionId: id, values: form.values ?? {} }), ...(list && { entries: list }) },
  }))

export const pageResource = (ref: RemoteResourceRef, page: ProfilePage): OpenRecord => ({
  ...{ ref, revision: page.revision, display: page.display, links: [] },
  ...{ actions: pageActions(page), blocks: pageBlocks(page) },
})

/** Takes the fields that its form has, and no others. */
export async function runOnPage(page: ProfilePage, actionId: string, input: unknown): Promise<OpenRecord> {
  const form = [...page.panels, ...(page.others ?? [])].find(({ id }) => id === actionId)?.form
  if (!form) throw unknownId('action')
  const message = await form.run(readInput(form, fields(input ?? {}, 'input')))
  return { effects: message ? [{ kind: 'toast', message }] : [] }
}

function readInput({ fields: inputs = [] }: PageForm, input: Fields): Values {
  const values = Object.entries(input).map(([id, value]): [string, string | boolean] => {
    const field = inputs.find((one) => one.id === id)
    const isFitting = field?.kind === 'toggle' ? typeof value === 'boolean' : typeof value === 'string'
    const isOffered = field?.kind !== 'select' || field.options?.some((option) => option.value === value)
    const isMissing = field?.required && String(value).trim() === ''
    if (!field || !isFitting || !isOffered || isMissing) throw new Refusal('INVALID_PARAMS', `"${id}" doesn't fit`)
    return [id, value as string | boolean]
  })
  return Object.fromEntries(values)
}
