/*
 * Checks which files count as worth showing, and how a reply about delegated work becomes rows and
 * outputs for one companion.
 */
import { expect, test } from 'vitest'
import { companionArtifactRows, companionGlanceOutputs } from './companion-outputs'
import { isBotDeliverableFile } from './deliverable-files'

// The same beds.png in a previews folder is refused with an empty root but accepted when the root
// is that folder, even in other letter case.
test.each([
  ['Reports\\Plan.PDF', '', true],
  ['site/index.html', '', false],
  ['site/beds.html', '', true],
  ['previews/beds.png', '', false],
  ['work/previews/beds.png', 'Work/Previews', true],
  ['notes.', '', false],
  ['src/main.ts', '', false],
])('%s below "%s" is worth showing: %s', (path, root, expected) => {
  expect(isBotDeliverableFile({ path }, root)).toBe(expected)
})

test('only files inside the task’s folder are named, and a bad piece of work costs itself', () => {
  const artifact = (path: unknown, status = 'added') => ({ path, status })
  const work = (id: string, artifacts: unknown, more: object = {}) => ({
    ...{ id, requestingBotId: 'fern', status: 'completed', title: id, childSessionId: 's', completedAt: 5, artifacts },
    ...more,
  })
  // Of the six paths in plan only a/plan.pdf may stay. The entries after it fail in one way each,
  // except later, which proves that they don't stop the reading.
  const reply = {
    ok: true,
    delegations: [
      work(
        'plan',
        ['a/plan.pdf', '../x.pdf', '/etc/x.pdf', '\\x.pdf', 'C:x.pdf', 7].map((path) => artifact(path)),
      ),
      work('gone', [artifact('x.pdf', 'deleted')]),
      work('broken', null),
      work('other', [artifact('x.pdf')], { requestingBotId: 'moss' }),
      work('later', [artifact('b.png')], { completedAt: 9 }),
      null,
    ],
  }
  expect(companionArtifactRows(reply, 'fern').map(({ id, files }) => [id, files])).toEqual([
    ['plan', ['a/plan.pdf']],
    ['later', ['b.png']],
  ])
  // Newest first: b.png was completed at 9, plan.pdf at 5. The rows above keep the order of the
  // reply instead.
  expect(companionGlanceOutputs(reply, 'fern').map(({ name }) => name)).toEqual(['b.png', 'plan.pdf'])
})
