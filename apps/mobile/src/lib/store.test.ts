/*
 * Checks that notification survives listeners that leave, remove others or throw, and that an
 * unchanged value notifies nobody.
 */
import { expect, test, vi } from 'vitest'
import { createStore } from './store'

test('every change reaches those who still listen, whatever one of them does', () => {
  const store = createStore({ count: 0 })
  const heard: string[] = []
  const leaves = store.subscribe(() => {
    heard.push('leaves')
    leaves()
    removed()
  })
  store.subscribe(() => {
    heard.push('fails')
    throw new Error('its own fault')
  })
  // Assigned before the first `set`, so the first listener can already call it. Removed while that
  // change is being announced, it hears nothing.
  const removed = store.subscribe(() => heard.push('removed by the first'))
  store.subscribe(() => heard.push(`last sees ${store.get().count}`))

  store.set({ count: 1 })
  store.set(({ count }) => ({ count: count + 1 }))
  expect(heard).toEqual(['leaves', 'fails', 'last sees 1', 'fails', 'last sees 2'])
})

test('the same value again tells nobody', () => {
  // NaN is not equal to itself under `===`, so this passes only with an `Object.is` comparison.
  const store = createStore(Number.NaN)
  const listener = vi.fn()
  store.subscribe(listener)
  store.set(Number.NaN)
  store.set((current) => current)
  expect(listener).not.toHaveBeenCalled()
})
