/*
 * Checks `aboutUpdate` on an edit begun at revision 4: which fields it sends, and which revision
 * it expects once others have moved the group to 5.
 */
import { expect, test } from 'vitest'
import { aboutUpdate, beginAboutCopy } from './about-copy'

const group = { name: 'Balcony', topic: 'Herbs', revision: 4 } as never

test('only what the user changed is sent, and what others changed meanwhile stays', () => {
  const copy = { ...beginAboutCopy(group), topic: ' Tomatoes ' }
  const renamed = { name: 'Roof garden', topic: 'Herbs', revision: 5 }
  // The new name is no conflict, since the user did not edit the name. So revision 5 is expected,
  // and the topic goes out trimmed.
  expect(aboutUpdate(copy, renamed)).toEqual({ topic: 'Tomatoes', expectedRevision: 5 })
})

test('where others changed the same, the user sees it before theirs goes over it', () => {
  const copy = { ...beginAboutCopy(group), topic: 'Tomatoes' }
  const changed = { name: 'Balcony', topic: 'Beans', revision: 5 }
  // 'Beans' is not the 'Herbs' that the edit began with, so the old revision is expected until a
  // save has failed.
  expect(aboutUpdate(copy, changed)?.expectedRevision).toBe(4)
  expect(aboutUpdate({ ...copy, failed: true }, changed)?.expectedRevision).toBe(5)
})

test('nothing is saved without a name or a change', () => {
  const copy = beginAboutCopy(group)
  expect([aboutUpdate(copy, group), aboutUpdate({ ...copy, name: '  ' }, group)]).toEqual([null, null])
})
