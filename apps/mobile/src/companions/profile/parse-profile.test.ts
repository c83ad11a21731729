/*
 * Checks how raw replies become panels and how panels are grouped into sections. The small
 * builders make well-formed actions and blocks, so that each case spoils only the part it is
 * about.
 */
import { expect, test } from 'vitest'
import { parseCompanionProfileData } from './parse-profile'
import { companionEditorSections, panelOf } from './profile-data'

const REF = { collectionId: 'teammates', kind: 'bot', id: 'fern' }
/**
 * Uses the same ref for the reply and the request, since a mismatch would throw before any block
 * is read.
 */
const read = (actions: unknown[], blocks: unknown[]) =>
  parseCompanionProfileData({ ref: REF, revision: '1', display: { title: 'Fern' }, links: [], actions, blocks }, REF)
/**
 * The block's id doubles as its actionId, which ties it to the action of that name. The last
 * argument is spread on top, so it can replace the primitive.
 */
const form = (id: string, data: object, more: object = {}) => ({
  ...{ id, primitive: 'form', fallbackMarkdown: 'Words', data: { actionId: id, ...data } },
  ...more,
})
const field = (id: string, kind: string, more: object = {}) => ({ id, kind, label: id, ...more })

test('what doesn’t fit costs its own place', () => {
  const options = [{ value: 'a', label: 'A' }, { value: 5 }]
  const { panels } = read(
    [
      { id: 'good', label: 'Save', fields: [field('on', 'toggle')] },
      { id: 'wrongValue', label: 'Save', fields: [field('on', 'toggle')] },
      { id: 'badOption', label: 'Save', fields: [field('tone', 'select', { options })] },
      { id: 'run', label: 'Old' },
      { id: 'run', label: 'New', confirmation: { title: 'Sure?', body: '' } },
      'nonsense',
    ],
    [
      form('good', { values: { on: true }, portraits: [portrait('png', 'AAAA'), portrait('jpeg', 'AAAA')] }),
      form('wrongValue', { values: { on: 'true' } }),
      form('badOption', { values: { tone: 'a' } }),
      form('run', { entries: [{ id: 1 }, { id: 'a', title: 'A', resourceId: 'x' }] }, { primitive: 'action' }),
      { id: 'no words' },
      null,
    ],
  )
  // Six blocks go in and four panels come out: the one without text and the null are dropped. Of
  // the two actions called run, the later one counts.
  expect(panels.map(({ id, action }) => [id, action?.label])).toEqual([
    ['good', 'Save'],
    // A form that showed something else than there is would store it.
    ['wrongValue', undefined],
    ['badOption', undefined],
    ['run', 'New'],
  ])
  expect(panels[0]?.portraits).toHaveLength(1)
  expect(panels[3]?.entries).toHaveLength(1)
  // The empty body is left out rather than kept as an empty string.
  expect(panels[3]?.action?.confirmation).toEqual({ title: 'Sure?' })
  expect(() => parseCompanionProfileData({ ref: { ...REF, id: 'moss' } }, REF)).toThrow('Invalid companion resource')
})

/**
 * May stand below the test that uses it, as test bodies run after the module has been evaluated.
 */
const portrait = (type: string, data: string) => ({ value: type, uri: `data:image/${type};base64,${data}` })

test('a long list is cut, not lost', () => {
  const entries = Array.from({ length: 2_001 }, (_, at) => ({ id: `${at}`, title: 'T', resourceId: `${at}` }))
  const data = read([], [{ id: 'memory', primitive: 'list', fallbackMarkdown: '', data: { entries } }])
  expect(panelOf(data, 'memory')?.entries).toHaveLength(2_000)
})

test('what has only a title stands alone, the rest shares a box', () => {
  const list = (id: string) => ({ id, title: id, text: '', values: {} })
  const plain = (id: string) => ({ id, text: '', values: {} })
  // b opens an untitled box and c joins it. d has a title and no action, so it stands alone, and e
  // can't join a titled section and opens a new box.
  const sections = companionEditorSections([list('a'), plain('b'), plain('c'), list('d'), plain('e')])
  expect(sections.map(({ panels }) => panels.map(({ id }) => id).join(''))).toEqual(['a', 'bc', 'd', 'e'])
})
