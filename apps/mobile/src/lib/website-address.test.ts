import { expect, it } from 'vitest'
import { allowWebsiteNavigation, normalizeBrowserAddress } from './website-address'

it.each([
  [' zephyn.example ', 'https://zephyn.example/'],
  ['localhost:3000/a?b', 'https://localhost:3000/a?b'],
  ['wiki.example:8080', 'https://wiki.example:8080/'],
  ['HTTP://wiki', 'http://wiki/'],
  ['wiki', null],
  ['[::1]:80', null],
  ['http://[::1]:81', 'http://[::1]:81/'],
  ['two words.example', null],
  ['https://example.com\\@thief.example/', null],
  ['https://bank.example@evil.example', null],
  ['mailto:ada@example.com', null],
  ['javascript:alert(1)', null],
])('reads %j as the address %j', (text, address) => {
  expect(normalizeBrowserAddress(text)).toBe(address)
})

it.each([
  ['HTTPS://a.example', true],
  ['a.example', false],
  ['about:blank', false],
  ['https:a.example', false],
])('lets a page lead to %j: %j', (url, isAllowed) => {
  expect(allowWebsiteNavigation(url)).toBe(isAllowed)
})
