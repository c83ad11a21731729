/*
 * Pins down the arithmetic of the send budget with fixed times, and the bookkeeping of the route
 * history, without a clock or a connection.
 */
import { expect, it } from 'vitest'
import { RouteHistory } from '../relay/route-history'
import { CongestionSendBudget } from './send-budgets'

const peers = (count: number) => Array.from({ length: count }, (_, at) => `peer-${at}`)
const takenBy = (budget: CongestionSendBudget, ready: string[], now: number) =>
  ready.map((peer) => {
    let taken = 0
    while (budget.take(peer, 1, ready, now)) taken++
    return taken
  })

it('shares each window fairly, and takes turns when there are too many', () => {
  expect(takenBy(new CongestionSendBudget(), peers(1), 0)).toEqual([8])
  expect(takenBy(new CongestionSendBudget(), peers(2), 0)).toEqual([4, 4])
  const crowded = new CongestionSendBudget()
  // Nine peers meet eight units, so one gets nothing per window: the ninth at 0, the first at 250,
  // the second at 500.
  const turns = [0, 250, 500].map((now) => takenBy(crowded, peers(9), now).indexOf(0))
  expect(new Set(turns).size).toBe(3)
})

it('lets a large message through whole and pays it off later', () => {
  const budget = new CongestionSendBudget()
  expect(budget.take('peer-0', 20, peers(1), 0)).toBe(true)
  // The 20 units shrink by 8 per window: 12 still block the second window entirely, and 4 leave
  // room for 4 in the third.
  expect([250, 500].map((now) => takenBy(budget, peers(1), now))).toEqual([[0], [4]])
})

it('remembers under which link each frame went out, and refuses more than it can remember', () => {
  const routes = new RouteHistory()
  for (const generation of [3, 3, 4]) routes.remember('id', 'peer', generation)
  routes.settle('peer', 'id')
  expect([1, 2, 3, 4].map(() => routes.consume('id'))).toEqual([3, 3, 4, undefined])
  for (let id = 0; id < 1_024; id++) routes.remember(`${id}`, 'peer', 1)
  expect(() => routes.remember('one more', 'peer', 1)).toThrowError('route attempt history is full')
  // Taking one attempt back frees exactly the place that the next line needs.
  routes.rollBack('0', 'peer', 1)
  routes.remember('one more', 'peer', 1)
})
