/*
 * Pins down how receipts are merged, ordered and filtered.
 */
import { expect, test } from 'vitest'
import { botLearningRows } from './learning-receipts'

const receipt = (kind: string, title: string, action = 'created') => ({ kind, key: title, title, action })

test('what was learned is one line a kind, memories first; what nobody can read is left out', () => {
  const skills = [receipt('skill', 'Pruning'), receipt('skill', 'Sowing', 'updated')]
  // Each of these fails for another reason: an empty title, an unknown kind, an unknown action,
  // and no record at all.
  const odd = [receipt('skill', ''), receipt('joke', 'Why'), receipt('memory', 'Lost', 'deleted'), null]
  expect(botLearningRows([...skills, ...odd, receipt('memory', 'Rosa')])).toEqual([
    { kind: 'memory', key: 'memory', title: 'Rosa', action: 'created' },
    { kind: 'skill', key: 'skill', title: 'Pruning · Sowing', action: 'updated' },
  ])
  // A single record in place of a list gives no rows.
  expect(botLearningRows({ kind: 'memory' })).toEqual([])
})
