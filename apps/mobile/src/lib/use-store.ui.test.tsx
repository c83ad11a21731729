import { act, render, screen } from '@testing-library/react'
import { Text } from 'react-native'
import { expect, test } from 'vitest'
import { createStore } from './store'
import { useStore } from './use-store'

test('a component draws again only when what it selected differs', () => {
  const store = createStore({ names: ['Ada'], clock: 0 })
  let draws = 0
  function Names() {
    draws++
    const names = useStore(
      store,
      (value) => value.names.map((name) => name.toUpperCase()),
      (a, b) => a.join() === b.join(),
    )
    return <Text>{names.join(' and ')}</Text>
  }
  render(<Names />)
  act(() => store.set((value) => ({ ...value, clock: 1 })))
  expect(draws).toBe(1)
  act(() => store.set((value) => ({ ...value, names: ['Ada', 'Grace'] })))
  expect(screen.getByText('ADA and GRACE')).toBeTruthy()
  expect(draws).toBe(2)
})
