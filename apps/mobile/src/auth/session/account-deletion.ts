/*
 * Takes the deletion of the signed-in account from the first enquiry, over the code that is sent,
 * to the confirmed end. Calls that need a token pass through openRequest, which ties them to the
 * session of that moment. The receipt token links the steps: it is stored when the code is
 * requested, sent along with the confirmation, and enough by itself to ask for the status. Changes
 * to stored credentials wait in core.lockStorage and compare realm and passport again there,
 * because the account may change while a request runs.
 */
import type { DeletionAvailability, DeletionChallenge } from 'tamber-shared/auth'
import { errorCode } from '@/lib/coded-error'
import { removeMobilePassport } from '../accounts/vault/account-vault'
import { reloadSavedAccounts } from '../accounts/vault/saved-accounts'
import type { ZephynAuthClient } from '../service/auth-api'
import { authCodeError } from '../service/auth-api-error'
import type { AccountDeletionStatus } from '../service/auth-schemas'
import {
  deleteAccountDeletionReceipt,
  deletePersistedAuthSession,
  writeAccountDeletionReceipt,
} from './persisted-session'
import type { SessionCore } from './session-core'
import { endLocalSession } from './session-end'
import { getSessionAccessToken } from './session-refresh'

/** After these the service may have done what was asked. */
const UNCERTAIN_CODES = ['NETWORK_ERROR', 'REQUEST_TIMEOUT', 'INVALID_RESPONSE']

/** Client and token of the account as it is signed in now; fails when that changes on the way. */
async function openRequest(core: SessionCore) {
  // Captured together with the realm before the first wait, so that a session which takes over
  // during the token refresh makes the check fail instead of mixing two accounts.
  const session = core.captureSession()
  const { realm } = core
  const accessToken = await getSessionAccessToken(core)
  session.check()
  if (!accessToken) throw authCodeError('UNAUTHENTICATED')
  const client = await session.guard(core.clientFor(realm))
  return { session, realm, accessToken, client }
}

function requirePassportId(core: SessionCore): string {
  const passportId = core.current.user?.passportId
  if (!passportId) throw authCodeError('UNAUTHENTICATED')
  return passportId
}

export async function getAccountDeletionAvailability(core: SessionCore): Promise<DeletionAvailability> {
  const { session, accessToken, client } = await openRequest(core)
  return session.guard(client.getAccountDeletionAvailability(accessToken))
}

/** Has a code sent. The receipt is stored before the call completes, so that the deletion can be followed from then on. */
export async function requestAccountDeletionChallenge(core: SessionCore): Promise<DeletionChallenge> {
  // Read before any wait, so that it names the account for which the deletion was asked.
  const passportId = requirePassportId(core)
  const { session, realm, accessToken, client } = await openRequest(core)
  const challenge = await client.requestAccountDeletionChallenge(accessToken)
  await core.lockStorage(async () => {
    session.check()
    if (core.realm !== realm || core.current.user?.passportId !== passportId)
      throw authCodeError('AUTH_FLOW_SUPERSEDED')
    // The store comes before the state: if writing fails, the state shows no receipt that the next
    // start could not find. The realm is set before the update, so whoever sees the new receipt
    // also finds the realm to ask in.
    await writeAccountDeletionReceipt(realm, challenge.receiptToken)
    core.deletionReceiptRealm = realm
    core.update({ accountDeletionReceipt: challenge.receiptToken })
  })
  return challenge
}

/** Deletes the account for good; the phone is signed out of it when this completes. */
export async function confirmAccountDeletion(
  core: SessionCore,
  input: { receiptToken: string; code: string },
): Promise<AccountDeletionStatus> {
  const passportId = requirePassportId(core)
  // The session guard is left out on purpose of what follows: once the service has deleted the
  // account, its credentials must go even if another session took over.
  const { realm, accessToken, client } = await openRequest(core)
  const status = await confirm(client, accessToken, input)
  await core.lockStorage(async () => {
    const removal = removeMobilePassport(realm, passportId)
    // Another account is signed in by now: only the deleted one's credentials go.
    if (core.realm !== realm || core.current.user?.passportId !== passportId) return removal
    // Failures of these two removals are passed over, so that the sign-out still happens.
    await removal.catch(() => undefined)
    await deletePersistedAuthSession().catch(() => undefined)
    await endLocalSession(core, { persistedAuthAlreadyCleared: true })
  })
  await reloadSavedAccounts(core)
  return status
}

async function confirm(
  client: ZephynAuthClient,
  accessToken: string,
  input: { receiptToken: string; code: string },
): Promise<AccountDeletionStatus> {
  try {
    return await client.confirmAccountDeletion(accessToken, { ...input, acknowledged: true })
  } catch (error) {
    // After an unclear failure the receipt decides. With REQUEST_TIMEOUT and a status other than
    // "cancelled", the call counts as a success; with "cancelled", or no status at all, the first
    // error is thrown.
    if (!UNCERTAIN_CODES.includes(errorCode(error) ?? '')) throw error
    const status = await client.getAccountDeletionStatus(input.receiptToken).catch(() => null)
    if (!status || status.status === 'cancelled') throw error
    return status
  }
}

export async function getAccountDeletionStatus(core: SessionCore): Promise<AccountDeletionStatus | null> {
  const { accountDeletionReceipt } = core.current
  if (!accountDeletionReceipt) return null
  // The receipt's own realm is used, since the account signed in by now may belong to another one.
  const client = await core.clientFor(core.deletionReceiptRealm)
  return client.getAccountDeletionStatus(accountDeletionReceipt)
}

export async function clearAccountDeletionReceipt(core: SessionCore): Promise<void> {
  await deleteAccountDeletionReceipt()
  core.update({ accountDeletionReceipt: null })
}
