/*
 * Checks the migration request parser from both sides: what a valid request comes back as, and
 * that every malformed one in the table throws the same fixed error. The `receive` request is the
 * valid base that most refused cases copy with a single change, so a failure can only come from
 * that change.
 */
import { expect, test } from 'vitest'
import { parseTaskMigrationRequest } from './task-migration.ts'

const sha256 = 'a'.repeat(64)
const file = { ref: 'r', size: 10, sha256 }
const receive = {
  action: 'receive',
  id: '0a1b2c3d-0000-4000-8000-000000000000',
  sourceSessionId: 's1',
  files: { session: file, workspace: { size: 20, parts: [file, file] }, manifest: file },
}
/**
 * Two counts are zero on purpose: counts accept zero, while file sizes do not.
 */
const counts = { transferBytes: 1, unpackedBytes: 1, contextBytes: 0, manifestBytes: 1, repositoryBytes: 0, entries: 3 }

test('valid requests keep what they say', () => {
  expect(parseTaskMigrationRequest(receive)).toEqual({ ...receive, targetProject: null })
  expect(parseTaskMigrationRequest({ action: 'preflight', resources: counts })).toMatchObject({ targetProject: null })
  // Without a target project, `start` comes back without that key rather than with null, unlike
  // the two requests above.
  const start = { action: 'start', sessionId: 's1', targetDeviceId: 'pc' }
  expect(parseTaskMigrationRequest(start)).toEqual(start)
  expect(parseTaskMigrationRequest({ action: 'move-project', sessionId: 's1', workingDir: null })).toBeTruthy()
})

/**
 * Merges one level deep, so an entry given here replaces the whole entry of the base.
 */
const withFiles = (files: object) => ({ ...receive, files: { ...receive.files, ...files } })
test.each([
  ['a move that does not say where to', { action: 'move-project', sessionId: 's1' }],
  ['a negative count', { action: 'preflight', resources: { ...counts, entries: -1 } }],
  ['parts that do not make up the file', withFiles({ workspace: { size: 21, parts: [file, file] } })],
  ['a file without parts', withFiles({ manifest: { size: 10, parts: [] } })],
  ['too many transcripts', withFiles({ transcripts: Array(257).fill(file) })],
  ['a path with a zero character', { ...receive, targetProject: '/a\0b' }],
  ['an id in capitals', { ...receive, id: receive.id.toUpperCase() }],
])('refuses %s', (_, request) => {
  expect(() => parseTaskMigrationRequest(request)).toThrow('MIGRATION_INVALID_REQUEST')
})
