/*
 * Pins down what the setup parsers drop quietly and what they refuse outright. Single ids, hosts
 * and outcome codes that do not fit fall away, while a request without a sound whole, or a reply
 * with half of its sealed pair, throws one shared error.
 */
import { expect, test } from 'vitest'
import { parseSetupSecretBundle, parseSetupTransferReply, parseSetupTransferRequest } from './setup-transfer.ts'

const publicKey = 'k'.repeat(59)
const request = { action: 'transfer', requestId: 'request-1', publicKey }
/**
 * One host survives from these: the repeated `box` collapses, and the third has an equals sign and
 * a space, which host ids may not contain.
 */
const ssh = { publicKey: `ssh-ed25519 ${'A'.repeat(68)}`, hosts: ['box', 'box', '-oProxyCommand=x y'] }

test('a request names what is wanted, and nothing that is no id', () => {
  expect(parseSetupTransferRequest({ ...request, secrets: {} })).toMatchObject({ secrets: { plugins: [] }, ssh: null })
  expect(parseSetupTransferRequest({ ...request, ssh })).toMatchObject({ secrets: null, ssh: { hosts: ['box'] } })
  // The limit of 16 counts ids before unknown ones are filtered out, so `brave` in place 17 is
  // already cut and the result is empty.
  const secrets = { builtinKeys: [...Array.from({ length: 16 }, (_, at) => `x${at}`), 'brave'] }
  expect(parseSetupTransferRequest({ ...request, secrets })).toMatchObject({ secrets: { builtinKeys: [] } })
})

test.each([
  ['nothing wanted', request],
  ['a key of another length', { ...request, publicKey: `${publicKey}k`, secrets: {} }],
  ['secrets that are a list', { ...request, secrets: [], ssh }],
  ['no valid host', { ...request, secrets: {}, ssh: { ...ssh, hosts: ['a b'] } }],
  ['a key line with options', { ...request, ssh: { ...ssh, publicKey: `command="x" ${ssh.publicKey}` } }],
])('refuses a request with %s', (_, value) => {
  expect(() => parseSetupTransferRequest(value)).toThrow('SETUP_TRANSFER_INVALID')
})

test('a sealed bundle comes with its key or not at all', () => {
  expect(parseSetupTransferReply({ ssh: [{ host: 'box', outcome: 'failed', code: 'bad code' }] })).toEqual({
    publicKey: null,
    sealed: null,
    ssh: [{ host: 'box', outcome: 'failed' }],
  })
  expect(() => parseSetupTransferReply({ publicKey })).toThrow('SETUP_TRANSFER_INVALID')
})

test('a server whose headers do not all fit is left out whole', () => {
  const server = { id: 'm', url: 'https://mcp.example', headers: { 'x-key': 'secret' } }
  // Three ways to lose a header: a name with a space before it, an empty text, and a 65th entry
  // past the 64 that are read.
  const broken = [{ ' x': 'a' }, { x: '' }, Object.fromEntries(Array.from({ length: 65 }, (_, at) => [`h${at}`, 'v']))]
  const mcpServers = [...broken.map((headers) => ({ ...server, headers })), { ...server, token: '' }, server]
  expect(parseSetupSecretBundle({ mcpServers }).mcpServers).toEqual([{ ...server, token: null }])
})
