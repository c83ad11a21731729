/*
 * Fixes what the scrubbing shows: labels without addresses and named identities, and a provider
 * record without accounts, invalid group data or address secrets.
 */
import { expect, test } from 'vitest'
import { scrubProviderShareLabel, scrubSharedProvider } from './shared-provider-scrubbing.ts'

// The numbering starts at 2, so '(1)' is ordinary text and stays, while '(2)' behind an emptied
// label goes with it. The name 'bo' is below the three characters needed for removal.
test.each<[string, string[], string]>([
  ['OpenAI · bob@example.com (2)', [], 'OpenAI (2)'],
  ['Claude · Max · bob@example.com', [], 'Claude'],
  ['bob@example.com', [], 'Provider'],
  ['bob@example.com (2)', [], 'Provider'],
  ['bob@example.com (1)', [], '(1)'],
  ['Work (bob＠example.com)', [], 'Work'],
  ['Robert Proxy · Team', ['robert@example.com'], 'Proxy'],
  ['Robert Proxy · Team', [], 'Robert Proxy · Team'],
  ['bo Proxy', ['bo@example.com'], 'bo Proxy'],
  ['My Gateway (10)', [], 'My Gateway (10)'],
])('the label %j with identities %j is shown as %j', (label, identities, shown) => {
  expect(scrubProviderShareLabel(label, identities)).toBe(shown)
})

test('a shared provider shows neither its account nor the secrets in its addresses', () => {
  const provider = {
    id: 'mine',
    name: 'carol gateway',
    openAiAccount: { identity: 'carol@example.com' },
    subscriptionPoolAlias: 'pool',
    connected: false,
    groupSize: 3,
    groupStatus: ['available', 'sleeping', 'busy'],
    guestRunning: 5000,
    routing: { codex: { upstream: 'https://carol:pw@api.example/v1?key=secret#x', other: 'ftp://u:p@host' } },
  }
  // The valid group size turns connected to true, 'sleeping' isn't a listed state, 5000 exceeds
  // the limit of 4096, and ftp addresses are left as they are.
  expect(scrubSharedProvider(provider)).toEqual({
    id: 'mine',
    name: 'gateway',
    connected: true,
    groupSize: 3,
    groupStatus: ['available', 'unknown', 'busy'],
    routing: { codex: { upstream: 'https://api.example/v1', other: 'ftp://u:p@host' } },
  })
})
