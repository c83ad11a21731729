import { expect, test } from 'vitest'
import { allowWebsiteNavigation } from './website-address'

test.each([
  ['https://example.com/seeds?bed=1', true],
  ['HTTP://localhost:8080', true],
  ['https://example.com@thief.example/', false],
  ['https://example.com\\@thief.example/', false],
  ['https:example.com', false],
  ['about:blank', false],
  ['mailto:ada@example.com', false],
])('%s may be opened: %s', (address, isAllowed) => expect(allowWebsiteNavigation(address)).toBe(isAllowed))
