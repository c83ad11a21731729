/*
 * Gives phones the form for a new companion and makes one from the values that come back.
 * `createCompanion` reads its input by the field ids that `creationForm` hands out, so the two
 * have to change together. Which companion came of which request is kept in the store, and a
 * repeated request is answered with the same one.
 */
import type { OpenRecord } from 'tamber-shared/records'
import { COMPANION_CREATE_REF } from 'tamber-shared/remote-resources'
import { fields } from '../../channels/arguments.ts'
import type { Desktop } from '../../desktop.ts'
import { Refusal } from '../../refusal.ts'
import { addCompanion, hasCompanionNamed, keepPicture } from './add-companion.ts'

/** The companion that came of each request, by the request's id. */
const CREATIONS = 'companion creations'
const MAX_NAME = 200

/** Says to phones that companions can be made here. */
export const OPEN_CREATION = { id: 'open-create', label: { fallback: 'New', translations: { 'zh-CN': '新建' } } }

/**
 * The form is addressed by an id in the place of a companion's, so callers ask this before they
 * look for a companion.
 */
export function isCreation(id: string | undefined): boolean {
  return id === COMPANION_CREATE_REF.id
}

/** With what a new companion thinks unless somebody says otherwise. */
const DEFAULT_MODELS = JSON.stringify([
  { harness: 'claude', model: 'sonnet-5', providerId: null, effort: '', fastMode: false },
])

/** The form in which phones describe a new companion. */
export const creationForm = (): OpenRecord => ({
  ...{ ref: COMPANION_CREATE_REF, revision: '0', links: [] },
  display: { title: { fallback: 'New companion', translations: { 'zh-CN': '新伙伴' } } },
  actions: [
    {
      id: 'create',
      label: { fallback: 'Create', translations: { 'zh-CN': '创建' } },
      fields: [
        { id: 'avatarImageBase64', label: { fallback: 'Picture', translations: { 'zh-CN': '头像' } }, kind: 'text' },
        { id: 'name', label: { fallback: 'Name', translations: { 'zh-CN': '名字' } }, kind: 'text', required: true },
        { id: 'description', label: { fallback: 'What it does', translations: { 'zh-CN': '它做什么' } }, kind: 'text' },
        { id: 'soul', label: { fallback: 'What it is like', translations: { 'zh-CN': '性格' } }, kind: 'multiline' },
        {
          id: 'followsDefault',
          label: { fallback: 'Default models', translations: { 'zh-CN': '默认模型' } },
          kind: 'toggle',
        },
        { id: 'modelChain', label: { fallback: 'Models', translations: { 'zh-CN': '模型' } }, kind: 'text' },
      ],
    },
  ],
  blocks: [
    {
      ...{ id: 'create', primitive: 'form', fallbackMarkdown: '' },
      data: {
        actionId: 'create',
        values: { avatarImageBase64: '', name: '', description: '', soul: '', followsDefault: true, modelChain: '' },
        creationModelChain: DEFAULT_MODELS,
      },
    },
  ],
})

/** A request that comes again, because its answer was lost, makes nobody new. */
export async function createCompanion(desktop: Desktop, input: unknown): Promise<OpenRecord> {
  const { store } = desktop
  const { requestId, name, description, soul, modelChain, followsDefault, avatarImageBase64 } = fields(input, 'input')
  // Trimmed before it is measured: a name of blanks is refused, 200 characters pass and 201 don't.
  const trimmed = textOf(name).trim()
  if (typeof requestId !== 'string' || !trimmed || trimmed.length > MAX_NAME)
    throw new Refusal('INVALID_PARAMS', 'A name is needed')
  // The only await comes before the creations are read. From there to `setValue` nothing waits, so
  // two copies of one request can't both find the id missing and make two companions.
  const picture = await keepPicture(desktop, avatarImageBase64)
  const creations = store.value<Record<string, string>>(CREATIONS, {})
  let id = creations[requestId]
  if (!id) {
    // Asked only for a new request. A repeated one would otherwise be refused, because the
    // companion it made already has the name.
    if (hasCompanionNamed(desktop, trimmed)) throw new Refusal('ALREADY_EXISTS', 'Somebody has this name')
    // Only an explicit false turns the default models off; a missing value counts as true.
    const models = { modelChain: textOf(modelChain), followsDefault: followsDefault !== false }
    const profile = { soul: textOf(soul), ...models }
    id = addCompanion(desktop, { name: trimmed, about: textOf(description), picture, profile })
    store.setValue(CREATIONS, { ...creations, [requestId]: id })
  }
  return { effects: [{ kind: 'navigate', target: { kind: 'resource', ref: { ...COMPANION_CREATE_REF, id } } }] }
}

/**
 * Anything but a string counts as empty, so optional fields may be missing, while a missing name
 * fails the check above.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')
