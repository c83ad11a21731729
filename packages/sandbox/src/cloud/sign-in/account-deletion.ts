/*
 * Lets a signed-in person delete their account in two steps and then waits out a grace period. The
 * challenge route issues a ticket and sends a code; the confirm route needs both and writes a row
 * whose key is that same ticket, so one token serves first as challenge and then as receipt.
 * Confirming ends the person's sessions, which is why the status route asks for the receipt and no
 * sign-in. No timer runs here: a due deletion is carried out when its status is asked for, or
 * earlier through finish.
 */
import type { DeletionAvailability, DeletionChallenge } from 'tamber-shared/auth'
import { Refusal } from '../../server/reply.ts'
import { type Routes, textField } from '../../server/router.ts'
import type { State } from '../../state.ts'
import { maskContact, type Person } from './accounts.ts'
import type { Identity } from './identity.ts'
import { createTickets } from './tickets.ts'

const GRACE_DAYS = 15
const CHALLENGE_MS = 600_000

type Status = 'pending' | 'processing' | 'completed' | 'cancelled'
/**
 * A row outlives the person it names: the table has no foreign key to people, so the receipt still
 * gets an answer after the removal.
 */
interface Deletion {
  receipt: string
  person_id: string
  status: Status
  delete_after: number
}

export interface AccountDeletions {
  routes(): Routes
  /** Signing in again while the deletion waits takes it back. */
  restore(personId: string): boolean
  /** Lets a waiting deletion go on at once, as its date would. */
  finish(personId: string): void
}

const MIGRATIONS = [
  `CREATE TABLE deletions (
     receipt TEXT PRIMARY KEY, person_id TEXT NOT NULL, status TEXT NOT NULL, delete_after INTEGER NOT NULL) STRICT`,
]

export function createAccountDeletions(state: State, identity: Identity): AccountDeletions {
  state.migrate('account-deletion', MIGRATIONS)
  const { accounts, clock } = identity
  const challenges = createTickets<{ personId: string; contact: string }>(clock, CHALLENGE_MS)

  // Through admit, confirm asks this before it inserts a row, so a person has at most one pending
  // row, though cancelled ones may lie beside it.
  const pendingOf = (personId: string) =>
    state.get<Deletion>(`SELECT * FROM deletions WHERE person_id = ? AND status = 'pending'`, personId)

  function complete(deletion: Deletion): void {
    state.transaction(() => {
      // Memberships have to be read before removePerson deletes them, or the sessions of
      // organisation accounts would be missed. The person's id is listed as well because account
      // sessions belong to the person and access sessions to a membership.
      identity.sessions.endAllOf([
        deletion.person_id,
        ...accounts.memberships(deletion.person_id).map((account) => account.id),
      ])
      accounts.removePerson(deletion.person_id)
      state.run(`UPDATE deletions SET status = 'completed' WHERE receipt = ?`, deletion.receipt)
    })
  }

  /** Refuses what this person can't begin now. */
  function admit(person: Person): void {
    if (person.behaviour === 'deletion-unavailable')
      throw new Refusal(403, 'ACCOUNT_DELETION_UNAVAILABLE', 'This account cannot be deleted')
    if (person.behaviour === 'deletion-processing')
      throw new Refusal(409, 'ACCOUNT_DELETION_PROCESSING', 'The deletion is being processed')
    if (pendingOf(person.id)) throw new Refusal(409, 'ACCOUNT_DELETION_PENDING', 'The deletion is waiting already')
  }
  const personOf = (personId: string) => {
    const person = accounts.person(personId)
    if (!person) throw new Refusal(401, 'ACCOUNT_UNAVAILABLE', 'The account is not available')
    return person
  }
  // The date is sent only while the deletion is pending; otherwise the spread of false adds
  // nothing.
  const answer = ({ status, delete_after }: Pick<Deletion, 'status' | 'delete_after'>) => ({
    status,
    ...(status === 'pending' && { deleteAfter: new Date(delete_after).toISOString() }),
  })

  return {
    routes: () => ({
      'GET /api/auth/account/deletion': (request): DeletionAvailability => {
        const person = personOf(identity.caller(request).account.passportId)
        if (person.behaviour === 'deletion-unavailable') return { status: 'unavailable', graceDays: GRACE_DAYS }
        if (person.behaviour === 'deletion-processing') return { status: 'processing', graceDays: GRACE_DAYS }
        return { status: pendingOf(person.id) ? 'pending' : 'available', graceDays: GRACE_DAYS }
      },

      'POST /api/auth/account/deletion/challenge': (request): DeletionChallenge => {
        const person = personOf(identity.caller(request).account.passportId)
        admit(person)
        const contact = person.email ?? person.phone
        if (!contact) throw new Refusal(403, 'ACCOUNT_DELETION_UNAVAILABLE', 'The account has no contact')
        // The ticket keeps the contact, so confirm checks the code against the address it was sent
        // to, even if the person's contact has changed since.
        const receiptToken = challenges.issue({ personId: person.id, contact })
        identity.codes.send('deletion', contact)
        return {
          receiptToken,
          channel: contact.includes('@') ? 'email' : 'phone',
          targetMasked: maskContact(contact),
          expiresAt: new Date(clock.now() + CHALLENGE_MS).toISOString(),
        }
      },

      'POST /api/auth/account/deletion/confirm': (request) => {
        const person = personOf(identity.caller(request).account.passportId)
        const receipt = textField(request.body, 'receiptToken', 128)
        const challenge = challenges.find(receipt)
        const invalid = { status: 400, code: 'ACCOUNT_DELETION_CHALLENGE_INVALID' }
        if (challenge?.personId !== person.id || request.body.acknowledged !== true)
          throw new Refusal(invalid.status, invalid.code, 'Start the deletion again')
        // Asked again, since another challenge of the same person may have been confirmed after
        // this one was issued.
        admit(person)
        identity.codes.check('deletion', challenge.contact, request.body.code, invalid)
        // Taken only once the code holds: a wrong code throws above and leaves the ticket for
        // another try. It has to go now, because the status route reads a ticket it can still find
        // as cancelled.
        challenges.take(receipt)
        // In milliseconds: 15 × 86,400,000 puts the date 1,296,000,000 after now.
        const deletion = { status: 'pending' as const, delete_after: clock.now() + GRACE_DAYS * 86_400_000 }
        state.transaction(() => {
          const { status, delete_after } = deletion
          state.run('INSERT INTO deletions VALUES (?, ?, ?, ?)', receipt, person.id, status, delete_after)
          identity.sessions.endAllOf([person.id, ...accounts.memberships(person.id).map((account) => account.id)])
        })
        return answer(deletion)
      },

      'POST /api/auth/account/deletion/status': ({ body }) => {
        const receipt = textField(body, 'receiptToken', 128)
        // Asked for but never confirmed: nothing is being deleted.
        if (challenges.find(receipt)) return { status: 'cancelled' }
        const deletion = state.get<Deletion>('SELECT * FROM deletions WHERE receipt = ?', receipt)
        if (!deletion) throw new Refusal(404, 'ACCOUNT_DELETION_RECEIPT_INVALID', 'This deletion is not known')
        // The date itself counts as due: with delete_after at 1000, a clock at 999 still answers
        // pending and one at 1000 completes.
        if (deletion.status !== 'pending' || deletion.delete_after > clock.now()) return answer(deletion)
        complete(deletion)
        return { status: 'completed' }
      },
    }),

    // True only when a pending row was changed; a completed deletion can't be brought back this
    // way.
    restore(personId) {
      return (
        state.run(`UPDATE deletions SET status = 'cancelled' WHERE person_id = ? AND status = 'pending'`, personId) > 0
      )
    },
    finish(personId) {
      const deletion = pendingOf(personId)
      if (deletion) complete(deletion)
    },
  }
}
