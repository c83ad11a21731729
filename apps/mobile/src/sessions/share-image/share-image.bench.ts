/*
 * Measures how the cost of ticking and of laying out a picture grows with the number of messages.
 * Each case is reported as a ratio of a large to a small conversation, which depends less on the
 * machine than times would.
 */
import { it } from 'vitest'
import { reportFigure } from '../../../testing/figures'
import type { MessageRenderItem } from '../conversation/items/render-items'
import { buildConversationShareSvgLayout } from './layout/picture-layout'
import { collectShareableIds } from './records/collect-share-messages'
import { areAllSelected, shareSelectionStore } from './selection/share-selection'
import { record, said, shareColors } from './share-samples'

/** What the larger case costs, in times of the smaller one; they take turns, so that a busy machine slows both. */
function ratio(small: () => unknown, large: () => unknown): number {
  const times: [number[], number[]] = [[], []]
  for (let round = 0; round < 220; round++) {
    for (const [at, work] of [small, large].entries()) {
      const start = performance.now()
      work()
      // The first 20 rounds only warm up; 200 are counted for each case.
      if (round >= 20) times[at as 0 | 1].push(performance.now() - start)
    }
  }
  // The middle value, at index 100 of the 200 sorted times, so that a few slow rounds don't shift
  // the result.
  const [few = 1, many = 1] = times.map((all) => all.sort((a, b) => a - b)[all.length >> 1])
  return many / few
}

it('a tick in a long conversation', () => {
  const tickAmong = (count: number) => {
    const items = Array.from({ length: count }, (_, at): MessageRenderItem => {
      return { type: 'message', key: `${at}`, message: said(`${at}`) }
    })
    const ids = collectShareableIds(items, () => false)
    // An even number of toggles leaves the store as it was, so each round starts alike.
    return () => {
      for (let tick = 0; tick < 1_000; tick++) {
        shareSelectionStore.toggle('7')
        areAllSelected(ids)
      }
    }
  }
  const value = ratio(tickAmong(100), tickAmong(10_000))
  // The list is 100 times longer; a check that walked through it would land far above the goal.
  reportFigure({ name: 'a tick among 10,000 messages against one among 100', value, unit: '×', goal: '≤ 1.2' })
})

it('a picture of many messages', () => {
  const layOut = (count: number) => {
    const messages = Array.from({ length: count }, (_, at) =>
      record(`${at}`, `Bed ${at} is **fine**, says \`data.json\`.`),
    )
    const allShareableIds = messages.map(({ clientId }) => clientId)
    return () => buildConversationShareSvgLayout({ allShareableIds, colors: shareColors, messages, width: 390 })
  }
  const value = ratio(layOut(10), layOut(100))
  // Ten times the messages may cost ten times as much, with a fifth on top.
  reportFigure({ name: 'a shared picture of 100 messages against one of 10', value, unit: '×', goal: '≤ 12' })
})
