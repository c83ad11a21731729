/*
 * Runs plugins on a test computer and talks to them as a phone does, by invoking actions on remote
 * resources. One test follows a crash and the start after it, the other a restart of the whole
 * computer. Both open a plugin's panel first, because the fetch action needs the page id that this
 * returns.
 */
import { afterEach, expect, test } from 'vitest'
import { pluginFolders } from '../../../sandbox/src/plugin-folders.ts'
import { startComputer, type TestComputer } from '../testing/test-phone.ts'
import type { PluginFolders } from '../types.ts'

const client = { protocolVersion: 1, primitives: ['plugin-page'] }
/**
 * Reads `computer` only when called, so each test must have assigned it before.
 */
const ask = (id: string, actionId: string, input: object = {}) => {
  const resourceRef = { collectionId: 'plugins', kind: 'plugin', id }
  const request = { client, collectionId: 'plugins', resourceRef, actionId, input }
  return computer.phone.invoke<{ result: { pageId: string } }>('tamber:remote-resources:invoke', request)
}

let computer: TestComputer
afterEach(() => computer.end())

test('a plugin that crashes costs the call that it was at; the next one starts it again', async () => {
  const started: string[] = []
  const counting: PluginFolders = {
    ...pluginFolders,
    // Notes each start and then hands over to the real one, so the plugin's behaviour doesn't
    // change.
    run(folder, events) {
      started.push(folder)
      return pluginFolders.run(folder, events)
    },
  }
  computer = startComputer({ plugins: counting })
  await computer.phone.open()
  const { pageId } = (await ask('twin', 'open:panel')).result
  await expect(ask('twin', 'fetch', { pageId, path: '/crash' })).rejects.toThrow('crashed')
  expect((await ask('twin', 'fetch', { pageId, path: '/again' })).result).toEqual({ path: '/again' })
  // One start for opening the panel, and one for the fetch after the crash.
  expect(started).toEqual(['twin', 'twin'])
})

test('what a plugin kept is there after the computer was switched off', async () => {
  computer = startComputer()
  await computer.phone.open()
  const flow = async (method: string, body?: object) => {
    // Opens a new page on every call, so no page id has to outlast the restart.
    const { pageId } = (await ask('meter', 'open:panel')).result
    return (await ask('meter', 'fetch', { pageId, path: '/flow', method, body })).result
  }
  await flow('PUT', { litres: 65 })
  await computer.restart()
  await computer.phone.open()
  expect(await flow('GET')).toEqual({ litres: 65 })
})
