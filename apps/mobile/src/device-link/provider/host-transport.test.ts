/*
 * Tests the transport against a host that is a plain function: it records each call in `sent` and
 * replies with what `answers` holds for the channel. The tests compare the calls that went out,
 * since much of the transport's work is choosing arguments or not calling at all. The signed-in
 * owner is global and carries over from test to test, so tests that depend on it set it
 * themselves.
 */
import { afterEach, expect, test } from 'vitest'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { sharedTaskHostPeer } from '@/labels/computers/scoped-peers'
import { createMobileTamberTransport } from './host-transport'

const PLUGINS = [{ enabled: true, instanceKey: 'deploy', manifest: { id: 'deploy', name: 'Deploy', command: 'ship' } }]
const sent: [channel: string, args: unknown[]][] = []
const answers: Record<string, unknown> = {}
const invoke = async (_deviceId: string, channel: string, args: unknown[] = []) => {
  // Recorded before the reply is chosen, so a call that fails counts as sent too. A channel
  // without an answer gives undefined.
  sent.push([channel, args])
  const answer = answers[channel]
  if (answer instanceof Error) throw answer
  return answer
}
const create = (deviceId = 'mac') => createMobileTamberTransport({ deviceId, invoke })

afterEach(() => {
  // Both are emptied in place because `invoke` holds on to these same objects.
  sent.length = 0
  for (const channel of Object.keys(answers)) delete answers[channel]
})

test('a plugin command is expanded where the message carries its text', async () => {
  answers['wisps:composer-list'] = PLUGINS
  const { send } = create()
  const image = { type: 'image' }
  for (const [message, expanded] of [
    ['$ship now', '[wisp:deploy] now'],
    [{ content: '$ship now' }, { content: '[wisp:deploy] now' }],
    [
      { content: [{ type: 'text', text: '$ship' }, image] },
      { content: [{ type: 'text', text: '[wisp:deploy]' }, image] },
    ],
    ['plain', 'plain'],
  ] as const) {
    await send('s1', message as never, { workingDir: '/w' })
    // The last undefined is the `extra` argument, which `send` passes on even when nobody gave it.
    expect(sent.at(-1)).toEqual(['tamber:send', ['s1', expanded, { workingDir: '/w' }, undefined]])
  }
})

test('the plugin list is neither needed for directives and shared tasks nor missed on older hosts', async () => {
  await create().send('s1', '[wisp:deploy] now')
  await create(sharedTaskHostPeer('task', 'mac')).send('s1', '$ship now')
  // Two sends and no `wisps:composer-list`: the first text does not start with a command, and the
  // second goes to a shared task.
  expect(sent.map(([channel]) => channel)).toEqual(['tamber:send', 'tamber:send'])
  answers['wisps:composer-list'] = new Error("Error invoking remote method 'x': Error: [CHANNEL_NOT_ALLOWED] no")
  await create().send('s1', '$ship now', { workingDir: '/w' })
  // A host that does not allow the channel has no plugins to offer, so the text goes out as typed.
  // The timeout below leaves that open, and the message is not sent.
  expect(sent.at(-1)?.[1][1]).toBe('$ship now')
  answers['wisps:composer-list'] = new Error('[INVOKE_TIMEOUT] no answer')
  await expect(create().send('s1', '$ship now', { workingDir: '/w' })).rejects.toThrow('no answer')
})

test('queued text that names a plugin must be edited as a whole message', async () => {
  answers['wisps:composer-list'] = PLUGINS
  const { input } = create()
  // `$ship` would expand to other text, so the edit is refused. `$unknown` names no plugin, stays
  // the same and goes through.
  await expect(input.updateText('s1', 'c1', '$ship it')).rejects.toMatchObject({ code: 'CHANNEL_NOT_ALLOWED' })
  await input.updateText('s1', 'c1', '$unknown it')
  expect(sent.at(-1)).toEqual(['tamber:input:update-text', ['s1', 'c1', '$unknown it']])
})

test('a model switch that the host wants confirmed has not happened', async () => {
  const { setModel } = create()
  await setModel('s1', 'opus')
  await setModel('s1', 'opus', 'anthropic')
  await setModel('s1', 'opus', null, { window: 1 })
  // A missing provider shortens the list. With an extra argument, nulls fill the gap so that it
  // lands in fifth place.
  expect(sent.map(([, args]) => args)).toEqual([
    ['s1', 'opus'],
    ['s1', 'opus', 'anthropic'],
    ['s1', 'opus', null, null, { window: 1 }],
  ])
  // Zero tokens still ask for confirmation: the presence of the key decides, not its value.
  answers['tamber:set-model'] = { contextTokensForConfirmation: 0 }
  await expect(setModel('s1', 'opus')).rejects.toMatchObject({ code: 'PRECONDITION_FAILED' })
})

test('a message page is a list or a failure, never an empty conversation by mistake', async () => {
  answers['local-db:messages:list'] = { messages: [{ id: 'm1' }] }
  await expect(create().listMessages('s1', { limit: 1 })).resolves.toEqual([{ id: 'm1' }])
  answers['local-db:messages:list'] = null
  await expect(create().listMessages('s1', { limit: 1 })).rejects.toThrow()
})

test('the address of a file is asked for once under one sign-in', async () => {
  answers['file-browser:remote-op'] = { ok: true, fileRead: true, url: 'zqt-file://a' }
  answers['device-link:media:fetch'] = { inlineBase64: 'YQ==' }
  // One answer serves both `caps` and `fileUrl`, so a first read counts two operations. The second
  // read adds none although its transport is new, and the new sign-in adds two again, making four.
  const operations = () => sent.filter(([channel]) => channel === 'file-browser:remote-op').length
  await create().fileBrowser.readBytes('/w', 'a')
  await create().fileBrowser.readBytes('/w', 'a')
  expect(operations()).toBe(2)
  setMobileAuthOwner('ben')
  await create().fileBrowser.readBytes('/w', 'a')
  expect(operations()).toBe(4)
})

test('nothing goes out once another account is signed in, or without a computer', async () => {
  setMobileAuthOwner('anna')
  const transport = create()
  // The request has already left when the owner changes, so here it is the answer that gets
  // refused. It is then cleared from `sent`, which must stay empty for the calls below.
  const reading = transport.fileBrowser.caps('/w')
  setMobileAuthOwner('ben')
  await expect(reading).rejects.toMatchObject({ code: 'FILE_PEER_CANCELLED' })
  sent.length = 0
  const refused = [transport.getSession('s1'), transport.send('s1', 'hi'), transport.schedule.list()]
  for (const call of refused) await expect(call).rejects.toThrow(/superseded/)
  await expect(create('').getSession('s1')).rejects.toThrow('remote device id is required')
  expect(sent).toEqual([])
})
