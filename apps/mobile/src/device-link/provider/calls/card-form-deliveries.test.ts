import { expect, test } from 'vitest'
import {
  pendingWispCardFormDelivery,
  releaseWispCardFormDelivery,
  trackWispCardFormDelivery,
} from './card-form-deliveries'

test('messages wait for changed forms, and a failed change holds them until a later one or the card’s end', async () => {
  expect(pendingWispCardFormDelivery('task')).toBeNull()
  let arrive = (_: boolean) => undefined as unknown
  trackWispCardFormDelivery('task', 'card', new Promise((resolve) => (arrive = resolve)))
  const waiting = pendingWispCardFormDelivery('task')
  arrive(true)
  expect(await waiting).toBe(true)
  expect(pendingWispCardFormDelivery('task')).toBeNull()

  trackWispCardFormDelivery('task', 'card', Promise.reject(new Error('lost')))
  expect(await pendingWispCardFormDelivery('task')).toBe(false)
  trackWispCardFormDelivery('task', 'card', Promise.resolve(true))
  expect(await pendingWispCardFormDelivery('task')).toBe(true)

  trackWispCardFormDelivery('task', 'card', Promise.resolve(false))
  releaseWispCardFormDelivery('task', 'card')
  await pendingWispCardFormDelivery('task')
  expect(pendingWispCardFormDelivery('task')).toBeNull()
})
