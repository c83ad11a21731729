/*
 * Checks how a selector and its comparison spare a component from drawing. The selector builds a
 * new array at each call, so identity would differ even after the clock change; the joined names
 * are equal, and the count stays at 1.
 */
import { act, render, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { createStore } from './store'
import { useStore } from './use-store'

const store = createStore({ names: ['Ada'], clock: 0 })
const draws = { count: 0 }

function Names() {
  draws.count++
  const names = useStore(
    store,
    (value) => value.names.map((name) => name.toUpperCase()),
    (a, b) => a.join() === b.join(),
  )
  return <p>{names.join(' and ')}</p>
}

test('a component draws again only when what it selected differs', () => {
  render(<Names />)
  act(() => store.set((value) => ({ ...value, clock: 1 })))
  expect(draws.count).toBe(1)
  act(() => store.set((value) => ({ ...value, names: ['Ada', 'Grace'] })))
  expect(screen.getByText('ADA and GRACE')).toBeTruthy()
  expect(draws.count).toBe(2)
})
