/*
 * Checks that subscriptions exist only while their gate is enabled, and that listeners may change
 * the set while it is being woken.
 */
import { expect, test } from 'vitest'
import { Listeners } from '@/lib/listeners'
import { PausableSubscriptions } from './pausable-subscriptions'

test('while they rest nothing is subscribed; waking tells everybody once', () => {
  const channel = new Listeners()
  const gate = new PausableSubscriptions(false)
  let heard = 0
  const stop = gate.subscribe(
    (listener) => channel.add(listener),
    () => heard++,
  )
  channel.emit()
  expect([heard, channel.size]).toEqual([0, 0])
  gate.setEnabled(true)
  gate.setEnabled(true)
  channel.emit()
  // One call came from waking and one from the emit; enabling twice added neither a call nor a
  // second subscription.
  expect([heard, channel.size]).toEqual([2, 1])
  stop()
  stop()
  gate.setEnabled(false)
  gate.setEnabled(true)
  expect([heard, channel.size]).toEqual([2, 0])
})

test('a listener that is woken may end others and begin new ones', () => {
  const channel = new Listeners()
  const gate = new PausableSubscriptions(false)
  const heard: string[] = []
  const subscribe = (listener: () => void) => channel.add(listener)
  gate.subscribe(subscribe, () => {
    heard.push('first')
    stop()
    gate.subscribe(subscribe, () => heard.push('new'))
  })
  const stop = gate.subscribe(subscribe, () => heard.push('ended'))
  gate.setEnabled(true)
  // "ended" is skipped because it left the set before its turn. "new" subscribes directly, as the
  // gate is already live, and is not notified.
  expect([heard, channel.size]).toEqual([['first'], 2])
})
