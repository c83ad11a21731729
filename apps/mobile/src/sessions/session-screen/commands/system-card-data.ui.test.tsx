/*
 * Checks the card data together with the formatter that turns it into rows, so the expectations
 * are the texts a user reads. The card helper uses the shared session unless a test passes its
 * own.
 */
import { expect, test } from 'vitest'
import { formatMobileSystemCard } from '../../conversation-view/cards/system-card-text'
import type { RemoteSession } from '../../store/remote-session'
import { buildSystemCardData } from './system-card-data'

const session = {
  id: 's',
  title: '',
  status: 'active',
  agentKind: 'pi',
  fastMode: 'ultrafast',
} as unknown as RemoteSession
const card = (type: string, input: Partial<Parameters<typeof buildSystemCardData>[1]> = {}) =>
  formatMobileSystemCard(type, buildSystemCardData(type, { session, ...input }))

test('the phone’s own commands go before those of the same name', () => {
  const { rows } = card('help', {
    remoteCommands: [
      { kind: 'agent-builtin', name: 'Help', description: 'another' },
      { kind: 'agent-skill', name: 'review' },
    ],
  })
  // The remote 'Help' adds no second row although its case differs, and 'review' follows the local
  // commands.
  expect(rows.map(({ label }) => label)).toEqual(['/help', '/context', '/cost', '/pwd', '/status', '/review'])
  // The entry came without a description, yet its row must say something.
  expect(rows.at(-1)?.value).not.toBe('')
})

test('a card says what is not known, and why', () => {
  expect(card('context', { contextError: 'The computer is away' })).toMatchObject({
    body: 'The computer is away',
    rows: [],
  })
  expect(card('pwd').rows).toHaveLength(1)
  const projection = { queuePaused: true, pendingQueue: [{}, {}] as never }
  const values = card('status', { projection }).rows.map(({ value }) => value)
  expect(values).toContain('Pi')
  // The queue is the last row, and its text has to contain the number of the two waiting entries.
  expect(values.at(-1)).toMatch(/2/)
})

test.each([
  ['', 'Untitled task'],
  ['New Tamber', 'New task'],
])('the status of a task with the title "%s" calls it %s, and leaves out nothing that is not known', (title, shown) => {
  // Only id and title are given, so the other rows show the fallbacks: a missing agent kind reads
  // 'Claude Code', and a missing projection '0 waiting'.
  const { rows } = card('status', { session: { id: 's', title } as unknown as RemoteSession })
  const values = rows.map(({ value }) => value)
  expect(values).toEqual([shown, 'Unknown', 'Claude Code', 'Unknown', 'Unknown', 'Off', '0 waiting'])
})
