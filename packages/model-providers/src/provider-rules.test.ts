import { expect, test } from 'vitest'
import {
  appendProviderRequestPath,
  findReservedOAuthExtraParam,
  isLoopbackProviderUrl,
  isProviderRequestPath,
  isValidModelRoute,
  sourceProviderForPreset,
} from './provider-rules.ts'

test('a request path stays below its provider, however it is written', () => {
  for (const path of ['/', '/a?b=%2F', '/chat/completions'])
    expect([path, isProviderRequestPath(path)]).toEqual([path, true])
  for (const path of ['', 'a', '//x', '/a b', '/a#b', '/a/../b', '/a/%2E%2e/b', '/a%2Fb', '/a%5c', '/a%zz', '/a\\b'])
    expect([path, isProviderRequestPath(path)]).toEqual([path, false])
  expect(appendProviderRequestPath('https://a.example/v1/?k=2#x', '/chat/completions?x=1')).toBe(
    'https://a.example/v1/chat/completions?k=2&x=1',
  )
  expect(() => appendProviderRequestPath('ftp://a.example', '/x')).toThrow('invalid provider base URL')
})

test('a model has an address of its own only where its agent goes anyway', () => {
  const route = { baseUrl: 'https://a.example/x', wireProtocol: 'openai-chat' }
  expect(isValidModelRoute('https://a.example/v1', route)).toBe(true)
  for (const upstream of [undefined, 'https://a.example:8443', 'http://a.example', 'https://b.example'])
    expect(isValidModelRoute(upstream, route)).toBe(false)
  expect(isValidModelRoute('https://a.example', { ...route, baseUrl: 'https://me:secret@a.example' })).toBe(false)
})

test('this machine is told from others, and no extra parameter replaces one of the sign-in', () => {
  const urls = [
    'http://127.0.0.1:8/x',
    'http://localhost',
    'http://[::1]',
    'http://10.0.0.1',
    'ftp://127.0.0.1',
    'http://me@localhost',
  ]
  expect(urls.filter(isLoopbackProviderUrl)).toEqual(urls.slice(0, 3))
  expect(findReservedOAuthExtraParam({ a: 1, Redirect_URI: 2 })).toBe('Redirect_URI')
  expect(findReservedOAuthExtraParam({ Redirect_URI: 2 }, 'device-code')).toBeNull()
  expect(['openai', 'openai-api', 'amazon-bedrock-eu', 'deepseek'].map(sourceProviderForPreset)).toEqual([
    ...['openai-codex', 'openai', 'amazon-bedrock', 'deepseek'],
  ])
})
