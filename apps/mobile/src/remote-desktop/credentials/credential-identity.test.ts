/*
 * Checks that a change of account during a pending reset cancels the binding that was begun for
 * the earlier account.
 */
import { expect, test } from 'vitest'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { createCredentialIdentity } from './credential-identity'

test('passwords are bound only to the account that still is there when the last one has been forgotten', async () => {
  const bound: string[] = []
  let forget = () => {}
  const identity = createCredentialIdentity({
    reset: () =>
      new Promise((resolve) => {
        forget = resolve
      }),
    configure: async (_realm, accountId) => void bound.push(accountId),
  })
  setMobileAuthOwner('ada')
  identity.reset()
  // Takes ada as the owner at once, then waits for the reset. By the time that ends, grace has
  // taken over.
  const early = identity.configureCredentialIdentity('token', 'phone')
  setMobileAuthOwner('grace')
  forget()
  await expect(early).rejects.toThrow('CREDENTIAL_CANCELLED')
  await identity.configureCredentialIdentity('token', 'phone')
  // Ada's attempt never reached the store.
  expect(bound).toEqual(['grace'])
})
