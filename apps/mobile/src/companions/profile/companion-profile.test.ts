/*
 * Runs a CompanionProfile against ports held in memory: `read` builds page data out of `pages`,
 * `run` notes each call in `sent` and writes its input into the page, and `ends` collects what the
 * sheet is told. A test sets the shared variables, acts through the profile, then checks its
 * state, `pages`, `sent` or `ends`. The variables are rebuilt before each test, as the tests write
 * to them. `trouble` takes over one action, which lets a test play a refusal or a lost answer.
 */
import { beforeEach, expect, test } from 'vitest'
import { CompanionProfile } from './companion-profile'
import type { CompanionProfileAction, CompanionProfileData, CompanionProfilePanel, FormValues } from './profile-data'

/** A computer with one companion, whose pages hold forms. */
let pages: Record<string, Record<string, FormValues>>
/**
 * Action and input of each call to `run`, noted before `trouble` gets its turn, so a call that
 * fails is in here too.
 */
let sent: [string, object][]
let isOnline: boolean
/**
 * Looked up when the profile asks, so a test can change the user's mind halfway.
 */
let answers: Record<'confirm' | 'discard', boolean>
/**
 * Gets the action's effect as a function: throwing without calling it is a refusal, calling it and
 * then throwing is a lost answer.
 */
let trouble: ((run: () => void) => void) | null
let ends: string[]

const DESTRUCTIVE = ['delete', 'remove']
/**
 * Each key of `values` becomes an optional text field, so `remove: {}` gives an action without
 * fields.
 */
const panel = (id: string, values: FormValues): CompanionProfilePanel => {
  const fields = Object.keys(values).map((field) => ({
    id: field,
    label: field,
    kind: 'text' as const,
    required: false,
  }))
  const tone = DESTRUCTIVE.includes(id) ? 'destructive' : 'neutral'
  const action: CompanionProfileAction = { id, label: id, fields, disabled: false, tone }
  return { id, text: '', values, action }
}
async function read(pageId: string): Promise<CompanionProfileData> {
  const page = pages[pageId]
  if (!page) throw new Error('[NOT_FOUND] No such resource')
  const ref = { collectionId: 'teammates', kind: 'bot', id: pageId }
  // The page's own text serves as its revision: any changed value gives another one, with no
  // counter to keep.
  const resource = { ref, revision: JSON.stringify(page), display: { title: pageId }, links: [] }
  // The values are copied, so a later write to `pages` can't reach into what the profile has
  // already read.
  return { resource, panels: Object.entries(page).map(([id, values]) => panel(id, { ...values })) }
}
async function run(pageId: string, actionId: string, input: object): Promise<unknown> {
  sent.push([actionId, input])
  const perform = () => {
    // The whole page goes, not just the panel, and the next read of it fails with NOT_FOUND.
    if (actionId === 'delete' || actionId === 'remove') delete pages[pageId]
    else Object.assign(pages[pageId]?.[actionId] ?? {}, input)
  }
  const difficulty = trouble
  // Cleared before it is used, so it strikes once and the next action works again even if this one
  // throws.
  trouble = null
  if (difficulty) difficulty(perform)
  else perform()
  return { effects: [] }
}

beforeEach(() => {
  pages = {
    fern: { settings: { name: 'Fern', soul: 'Calm' }, delete: { confirmName: '' }, models: { modelChain: '[]' } },
    'settings:fern/skills': { skills: {} },
    'settings:fern/skills/new': { create: { name: '' } },
    'settings:fern/skills/water': { ability: { name: 'Water' }, remove: {} },
  }
  sent = []
  ends = []
  isOnline = true
  answers = { confirm: true, discard: true }
  trouble = null
})

async function open(page = 'settings'): Promise<CompanionProfile> {
  const profile: CompanionProfile = new CompanionProfile({
    ...{ companionId: 'fern', read, run, fits: () => true, isOnline: () => isOnline },
    confirm: async () => answers.confirm,
    mayDiscard: async () => answers.discard,
    memory: { back: async () => false, flush: async () => true },
    // 'close' is the profile asking the sheet to go; 'deleted' or 'closed' is its report once the
    // sheet has gone.
    close: () => void ends.push('close'),
    onClosed: ({ isDeleted }) => void ends.push(isDeleted ? 'deleted' : 'closed'),
  })
  await profile.refresh()
  await profile.open(page)
  return profile
}
const valuesOf = (profile: CompanionProfile) => profile.state.get()

test('leaving a page saves it; what can’t be saved holds nobody for long', async () => {
  const profile = await open()
  profile.edit({ name: 'Fern', soul: 'Proud' })
  await profile.leave(false)
  // The draft holds both fields, but only the one that differs from what was read is sent.
  expect(sent).toEqual([['settings', { soul: 'Proud' }]])
  expect(valuesOf(profile).page).toBe('home')

  await profile.open('settings')
  profile.edit({ name: 'Moss', soul: 'Proud' })
  trouble = () => {
    throw new Error('[ALREADY_EXISTS] Somebody has this name')
  }
  await profile.leave(false)
  expect(valuesOf(profile)).toMatchObject({ page: 'settings', failure: 'nameTaken', draft: { name: 'Moss' } })
  // The failure is still there and the draft is unchanged, so leaving asks the user instead of
  // sending the same again.
  answers.discard = false
  await profile.leave(false)
  expect(valuesOf(profile)).toMatchObject({ page: 'settings', draft: { name: 'Moss' } })
  answers.discard = true
  await profile.leave(false)
  expect(valuesOf(profile)).toMatchObject({ page: 'home', draft: null })
  expect(pages.fern?.settings?.name).toBe('Fern')
})

test('going back deletes nothing, whatever was typed; only its own button does', async () => {
  const profile = await open('delete')
  profile.edit({ confirmName: 'Fern' })
  // The panel is destructive, so its draft neither gets submitted nor holds the user on the page.
  await profile.leave(false)
  expect(sent).toEqual([])
  await profile.open('delete')
  expect(valuesOf(profile).draft).toBeNull()
  profile.edit({ confirmName: 'Fern' })
  // The computer does it, and its answer is lost.
  trouble = (perform) => {
    perform()
    throw new Error('INVOKE_TIMEOUT')
  }
  const deletion = valuesOf(profile).home?.panels.find(({ id }) => id === 'delete')
  if (deletion) await profile.submit(deletion)
  // No sheet exists here to say that it has closed, so the test says it; only then is the deletion
  // reported.
  profile.afterClosed()
  expect(ends).toEqual(['close', 'deleted'])
})

test('who deletes a companion leaves its screen, even if that went first', async () => {
  const profile = await open('delete')
  const detach = profile.attach()
  profile.edit({ confirmName: 'Fern' })
  trouble = (perform) => {
    perform()
    detach()
  }
  const deletion = valuesOf(profile).home?.panels.find(({ id }) => id === 'delete')
  if (deletion) await profile.submit(deletion)
  // The screen detached while the action was running, so there is no sheet left to close and the
  // end is told directly.
  expect(ends).toEqual(['deleted'])
})

test('a change and its change back are both saved', async () => {
  const profile = await open()
  // 'Calm' is the value from the start. The second draft has to be compared with the saved
  // 'Proud'; against the first reading it would look unchanged and not be sent.
  for (const soul of ['Proud', 'Calm']) {
    profile.edit({ name: 'Fern', soul })
    await profile.leave(false)
    await profile.open('settings')
    expect(pages.fern?.settings?.soul).toBe(soul)
  }
})

test('what was written there meanwhile is neither lost nor overwritten', async () => {
  const profile = await open()
  // This is the very object inside `pages`, so assigning to it acts as a write from elsewhere that
  // the profile hasn't read, and it also shows what `run` stores.
  const { settings = {} } = pages.fern ?? {}
  profile.edit({ name: 'Fern', soul: 'Mine' })
  Object.assign(settings, { name: 'Fern the Great' })
  await profile.leave(false)
  // The two sides changed different fields, so both changes survive without a question.
  expect(settings).toEqual({ name: 'Fern the Great', soul: 'Mine' })

  for (const choice of ['keepMine', 'takeNewer'] as const) {
    await profile.open('settings')
    const here = `Here: ${choice}`
    profile.edit({ name: 'Fern the Great', soul: here })
    Object.assign(settings, { soul: 'There' })
    await profile.leave(false)
    // Here both sides changed `soul`: nothing is written until the user chooses, and the draft
    // stays on its page.
    expect(settings.soul).toBe('There')
    expect(valuesOf(profile)).toMatchObject({ page: 'settings', draft: { soul: here } })
    await profile[choice]()
    expect(settings.soul).toBe(choice === 'keepMine' ? here : 'There')
    // Either choice leaves no unsaved draft, so this goes home and the next round starts from a
    // fresh page.
    await profile.leave(false)
  }
})

test('a lost answer is made up for by the computer’s copy', async () => {
  const profile = await open()
  profile.edit({ name: 'Fern', soul: 'Proud' })
  trouble = (perform) => {
    perform()
    throw new Error('INVOKE_TIMEOUT')
  }
  await profile.leave(false)
  expect(valuesOf(profile)).toMatchObject({ page: 'home', failure: null })
})

test('offline, a draft is given up only by the user’s own word', async () => {
  const profile = await open()
  profile.edit({ name: 'Fern', soul: 'Proud' })
  isOnline = false
  answers.discard = false
  await profile.leave(true)
  expect(ends).toEqual([])
  answers.discard = true
  await profile.leave(true)
  expect(ends).toEqual(['close'])
  // Giving up the draft drops it for good: leaving the sheet offline sends nothing.
  expect(sent).toEqual([])
})

test('a page of one form opens as that form, and leads back to where it stands', async () => {
  // The name stands for the editor page 'settings:fern/skills', not for a page called
  // 'personalSkills'.
  const profile = await open('personalSkills')
  await profile.openEditor('settings:fern/skills/water')
  expect(valuesOf(profile).editor).toMatchObject({ openPanel: 'ability' })
  // Panels follow the order of the keys in `pages`: `ability` is 0, `remove` is 1.
  const remove = valuesOf(profile).editor?.data?.panels[1]
  answers.confirm = false
  if (remove) await profile.submit(remove)
  expect(sent).toEqual([])
  answers.confirm = true
  if (remove) await profile.submit(remove)
  // The removed page can't be read any more, so the profile stands on the list above it.
  expect(valuesOf(profile).editor?.id).toBe('settings:fern/skills')

  await profile.openEditor('settings:fern/skills/new')
  profile.edit({ name: 'Repot' })
  // Saving the new skill already leads back to the list; leaving must notice that and not go up a
  // second time.
  await profile.leave(false)
  expect(sent.at(-1)).toEqual(['create', { name: 'Repot' }])
  expect(valuesOf(profile).editor?.id).toBe('settings:fern/skills')
  await profile.leave(false)
  expect(valuesOf(profile).page).toBe('skills')
})
