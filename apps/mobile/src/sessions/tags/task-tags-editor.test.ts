/*
 * Runs the editor against a computer played by two variables: asked records the requests, and
 * answer, set by each test, returns or throws the reply. The cases cover refusals, news that
 * arrives during a request, partial success and closing. The catalogue cache outlives an editor,
 * so it is reset after each test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { resetTaskTagCatalogCache } from '@/device-link/provider/task-tag-catalog'
import type { TaskTag } from '@/labels/tasks/task-tags'
import { CodedError } from '@/lib/coded-error'
import { settle } from '@/lib/manual-clock'
import { type TagRequest, TaskTagsEditor } from './task-tags-editor'

const tag = (id: string, sortOrder: number, more: Partial<TaskTag> = {}): TaskTag => ({
  ...{ id, name: id, color: 'red', revision: 1, sortOrder, favoriteOrder: null },
  ...more,
})
const all = ['a', 'b', 'c'].map((id, at) => tag(id, at))
const ids = (tags: readonly TaskTag[]) => tags.map(({ id }) => id)

let asked: TagRequest[]
let answer: (request: TagRequest) => unknown
let editor: TaskTagsEditor
beforeEach(() => {
  asked = []
  const execute = async (request: TagRequest) => {
    asked.push(request)
    return answer(request)
  }
  const source = { sessionId: 's', deviceId: 'pc', ownerId: 'me', execute, isReadOnly: () => false }
  // The editor starts with a, b and c known and only a on the task, so toggling a detaches it and
  // toggling b attaches it.
  editor = new TaskTagsEditor(source, { tags: all, supportedColors: ['red'] }, [all[0] as TaskTag])
})
afterEach(resetTaskTagCatalogCache)

test('an order that the computer refuses is taken back, and what went wrong is said', async () => {
  answer = () => {
    throw new CodedError('CONFLICT')
  }
  // Not awaited yet: reorder changes the catalogue before its first await, so the new order can be
  // checked while the request is under way.
  const moving = editor.reorder('a', 2)
  expect(ids(editor.state.get().catalogue)).toEqual(['b', 'c', 'a'])
  await moving
  expect(asked).toEqual([{ action: 'reorder', tagIds: ['b', 'c', 'a'], expectedOrder: ['a', 'b', 'c'] }])
  expect(editor.state.get()).toMatchObject({ catalogue: all, error: 'conflict', isBusy: false })
  // Index 3 lies outside a list of three, so no second request is sent.
  await editor.reorder('c', 3)
  expect(asked).toHaveLength(1)
})

test('what the computer tells meanwhile is newer than its answer', async () => {
  answer = async () => {
    // This arrives while the request waits, so the answer's catalogue is dropped. Its list for the
    // task is still used, but matched against the newer catalogue, which leaves just b under its
    // new name.
    editor.noteCatalogue([tag('b', 0, { name: 'new' })])
    return { tags: all, sessions: [{ sessionId: 's', tags: all }] }
  }
  await editor.toggle(all[1] as TaskTag)
  const { catalogue, own } = editor.state.get()
  expect([catalogue, own].map((tags) => tags.map(({ name }) => name))).toEqual([['new'], ['new']])
})

test('a new tag is put on the task; one that could not be stays to be tried again', async () => {
  answer = ({ action }) => {
    // Creating works and attaching fails: create reports false although the catalogue already
    // holds the fourth tag.
    if (action === 'attach') throw new Error('full')
    return { tags: [...all, tag('n', 3, { name: 'Night' })], sessions: [] }
  }
  expect(await editor.create(' Night ', 'red')).toBe(false)
  expect(asked[1]).toEqual({ action: 'attach', sessionIds: ['s'], tagIds: ['n'] })
  expect(editor.state.get()).toMatchObject({ error: 'failed', catalogue: { length: 4 } })
  // This answer does not list the new tag, so there is nothing to attach and create counts as
  // done.
  answer = () => ({ tags: all, sessions: [] })
  expect(await editor.create('Gone at once', 'red')).toBe(true)
})

test('an edit sends only what was changed', async () => {
  answer = () => ({ tags: all, supportedColors: ['red'], sessions: [] })
  // White on a colourless tag is no change here, since this computer supports only red; the first
  // request therefore has no colour.
  const plain = tag('a', 0, { color: 'none' })
  await editor.update(plain, 'a', 'a', 'white')
  await editor.update(all[0] as TaskTag, 'a', 'b2', 'red')
  expect(asked).toEqual([
    { action: 'update', tagId: 'a', revision: 1 },
    { action: 'update', tagId: 'a', revision: 1, name: 'b2', nameCustomized: true, color: 'red' },
  ])
})

test('an answer that comes after the panel has gone changes nothing', async () => {
  answer = () => ({ tags: [], sessions: [{ sessionId: 's', tags: [] }] })
  const asking = editor.toggle(all[0] as TaskTag)
  // Closed after the request went out but before its answer is read, so a stays on the task
  // although the answer lists no tags.
  editor.close()
  await asking
  await settle()
  expect(ids(editor.state.get().own)).toEqual(['a'])
})
