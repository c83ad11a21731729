/*
 * Feeds the card parser odd input and checks how much of the card survives. Small builders supply
 * a valid item and a valid card, so a test names only the fields it is about.
 */
import { expect, test } from 'vitest'
import { parsePluginCardData } from './card-data'

/**
 * The extra fields come last, so they can spoil a valid one, as `disabled: 1` does.
 */
const item = (id: string, more: object = {}) => ({ id, label: id, disabled: false, ...more })
const card = (more: object) => parsePluginCardData({ pluginId: 'p', revision: '1', items: [], ...more })

test('a control that makes no sense costs only itself, too many cost the card', () => {
  const odd = [null, item('a', { prState: 'lost' }), item('b', { disabled: 1 }), item('c', { toggle: { on: 1 } })]
  expect(card({ items: [...odd, item('fine', { prompt: 'Why?' })] })?.items.map(({ id }) => id)).toEqual(['fine'])
  expect(card({ items: Array(65).fill(item('x')) })).toBeNull()
})

test('a pull request whose state nobody knows is told in the words that came with it', () => {
  const checks = { total: 2, failed: 0, passed: 2, pending: 0, skipped: 0 }
  // The 5 is no text and drops out of the fallback; the words beside it stay.
  const slot = (status: object) => ({ key: 'a', fallback: ['Waits', 5], status })
  const [known, odd] =
    card({
      prStatus: [
        slot({ ok: true, status: 'open', checks, mergeState: 'CLEAN', unresolvedCount: -1 }),
        slot({ ok: true, status: 'unknown' }),
      ],
    })?.prStatus ?? []
  // A count below 0 is read as null without costing the rest of the status.
  expect(known?.status).toEqual({ status: 'open', unresolvedCount: null, checks, mergeState: 'CLEAN' })
  expect(odd).toEqual({ key: 'a', fallback: ['Waits'] })
})
