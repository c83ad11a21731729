/*
 * Checks the pure rules beside the client: which endpoints a page may call, how a document's files
 * are read, which request starts a sign-in, and where a link leads. Nothing is opened or sent.
 */
import { expect, test } from 'vitest'
import { parsePluginSettingsDocument } from './settings-document'
import { isConnectPath, isPluginSettingsFetch } from './settings-endpoints'
import { readSettingsLink } from './settings-link'

// "/kv/../secrets/token" resolves to a path that PUT may reach, yet it is refused because it is
// not written the way it resolves. The query in the first row is left out when the path is
// compared with the endpoints.
test.each([
  ['/kv?key=folder', 'GET', true],
  ['/kv/../secrets/token', 'PUT', false],
  ['/secrets/token', 'PUT', true],
  ['/secrets/token', 'GET', false],
  ['/secrets/token/check', 'POST', true],
  ['/secrets/token/check', 'PUT', false],
  ['/oauth/calendar/accounts/ada', 'DELETE', true],
  ['/files', 'GET', false],
  ['//kv', 'GET', false],
  ['/kv#part', 'GET', false],
  ['/kv', 'PATCH', false],
])('a settings page reaches what the computer keeps for it: %s %s', (path, method, isAllowed) =>
  expect(isPluginSettingsFetch(path, method)).toBe(isAllowed),
)

test('a file keeps the type under which the computer sends its pieces', () => {
  const files = [{ path: 'index.html', mime: 'text/html; charset=utf-8', size: 1 }]
  const page = { pageId: 'p1', pluginId: 'mail', manifestId: 'mail', name: 'Mail', entry: 'index.html', files }
  expect(parsePluginSettingsDocument(page, 'mail').files.get('index.html')?.mime).toBe('text/html; charset=utf-8')
})

test('only the beginning of a sign-in needs the phone', () => {
  expect(isConnectPath('/oauth/calendar/connect', 'POST')).toBe(true)
  expect(isConnectPath('/oauth/calendar/connect', 'DELETE')).toBe(false)
  expect(isConnectPath('/oauth/calendar/client', 'POST')).toBe(false)
})

// Null stands for a refused link. "app.localhost." loses its final dot before the host is
// compared.
test.each([
  ['https://example.com/keys', false],
  ['http://localhost:3000/', true],
  ['http://127.0.0.2/', true],
  ['http://app.localhost./', true],
  ['https://ada@example.com/', null],
  ['javascript:alert(1)', null],
  ['https://example.com/\\evil', null],
])('a link leads onto the net, to the computer or nowhere: %s', (link, isComputer) =>
  expect(readSettingsLink(link)?.isComputer ?? null).toBe(isComputer),
)
