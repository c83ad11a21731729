import { expect, test } from 'vitest'
import { buildUserProvider } from '../own-providers/user-providers.ts'
import { providersWithinLink } from './records-for-phones.ts'

const providerWith = (count: number) =>
  buildUserProvider({
    id: `of-${count}`,
    name: 'Mine',
    runtimes: {
      codex: {
        baseUrl: 'https://ada:hidden@models.example.com/v1?token=hidden',
        headers: { 'x-key': 'hidden' },
        models: Array.from({ length: count }, (_, at) => ({ id: `m-${at}`, name: `Model ${at}` })),
      },
    },
  })

test('phones get no header and no key, and as many models as their link carries', () => {
  const sent = providersWithinLink([providerWith(3), providerWith(100)], 10_000)
  expect(JSON.stringify(sent)).not.toContain('hidden')
  expect(sent.map(({ models }) => models.codex?.length)).toEqual([3, 50])
  expect(JSON.stringify(sent).length).toBeLessThan(10_000)
})
