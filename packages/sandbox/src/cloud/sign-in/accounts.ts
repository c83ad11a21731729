/*
 * Keeps people and their memberships in two tables and answers lookups by contact, person id or
 * account id. Each person gets a personal membership under the person's own id, plus one for each
 * organisation named, all written in one transaction. Contacts are looked up in the spelling
 * normalizeContact gives, so they have to be stored in it too. Names of organisations aren't
 * stored; they come from ORGANISATIONS when a row is read. Creating the store also fills an empty
 * one with SEED_PEOPLE.
 */
import { randomUUID } from 'node:crypto'
import { Refusal } from '../../server/reply.ts'
import type { State } from '../../state.ts'
import { type Behaviour, ORGANISATIONS, type Organisation, SEED_PEOPLE } from './seeds.ts'

/** The human behind one or more accounts; the client calls the credential for it a passport. */
export interface Person {
  id: string
  name: string
  email: string | null
  phone: string | null
  behaviour: Behaviour | null
}

/** One account of a person: the personal one, or the one in an organisation. Its id is the account id everywhere. */
export interface Membership {
  id: string
  displayName: string
  email: string | null
  avatarUrl: string | null
  kind: 'personal' | 'org'
  role: 'owner' | 'admin' | 'member'
  orgId: string | null
  orgName: string | null
  passportId: string
}

export interface Accounts {
  findPerson(contact: string): Person | null
  person(id: string): Person | null
  addPerson(fields: {
    name: string
    email?: string
    phone?: string
    behaviour?: Behaviour
    organisations?: string[]
  }): Person
  setContact(personId: string, contact: string): void
  removePerson(id: string): void
  memberships(personId: string): Membership[]
  membership(id: string): Membership | null
  people(): Person[]
}

const MIGRATIONS = [
  `CREATE TABLE people (
     id TEXT PRIMARY KEY, name TEXT NOT NULL, email TEXT UNIQUE, phone TEXT UNIQUE, behaviour TEXT) STRICT;
   CREATE TABLE memberships (
     id TEXT PRIMARY KEY, person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
     org_id TEXT, role TEXT NOT NULL, position INTEGER NOT NULL) STRICT`,
]

/** E-mail addresses in lower case, phone numbers without blanks: one spelling for each contact. */
export const normalizeContact = (contact: string) => contact.trim().toLowerCase().replace(/\s+/g, '')
export const isEmail = (contact: string) => /^[^@\s]+@[^@\s]+\.[^@\s.]+$/.test(contact) && contact.length <= 254
/**
 * Takes no blanks, so the contact has to be normalized first.
 */
export const isPhone = (contact: string) => /^\+\d{7,15}$/.test(contact)

export function maskContact(contact: string): string {
  if (!contact.includes('@')) return `${contact.slice(0, 3)}****${contact.slice(-4)}`
  const [name = '', domain = ''] = contact.split('@')
  return `${name.slice(0, 1)}***@${domain}`
}

export function findOrganisation(identifier: string): Organisation | null {
  const text = identifier.trim().toLowerCase()
  return ORGANISATIONS.find((org) => org.slug === text || org.domain === text) ?? null
}

interface MembershipRow {
  id: string
  person_id: string
  org_id: string | null
  role: Membership['role']
  name: string
  email: string | null
}

export function createAccounts(state: State): Accounts {
  state.migrate('accounts', MIGRATIONS)

  const toMembership = (row: MembershipRow): Membership => ({
    id: row.id,
    displayName: row.name,
    email: row.email,
    avatarUrl: null,
    kind: row.org_id ? 'org' : 'personal',
    role: row.role,
    orgId: row.org_id,
    orgName: ORGANISATIONS.find((org) => org.id === row.org_id)?.name ?? null,
    passportId: row.person_id,
  })
  const MEMBERSHIP = 'SELECT m.*, p.name, p.email FROM memberships m JOIN people p ON p.id = m.person_id'

  // Contacts go in as given: addPerson normalizes them beforehand, while seeds must already be
  // spelled that way for findPerson to find them.
  function insert(person: Person, organisations: string[]): void {
    state.transaction(() => {
      const { id, name, email, phone, behaviour } = person
      state.run(
        'INSERT INTO people (id, name, email, phone, behaviour) VALUES (?, ?, ?, ?, ?)',
        id,
        name,
        email,
        phone,
        behaviour,
      )
      // null stands for the personal account. For id p with organisations a and b the rows are p
      // (owner, 0), p-a (member, 1) and p-b (member, 2); an organisation named twice would break
      // the primary key.
      for (const [position, org] of [null, ...organisations].entries())
        state.run(
          'INSERT INTO memberships (id, person_id, org_id, role, position) VALUES (?, ?, ?, ?, ?)',
          org ? `${id}-${org}` : id,
          id,
          org,
          org ? 'member' : 'owner',
          position,
        )
    })
  }

  const accounts: Accounts = {
    findPerson: (contact) =>
      state.get<Person>('SELECT * FROM people WHERE email = ?1 OR phone = ?1', normalizeContact(contact)) ?? null,
    person: (id) => state.get<Person>('SELECT * FROM people WHERE id = ?', id) ?? null,
    addPerson({ name, email, phone, behaviour, organisations = [] }) {
      const person: Person = {
        id: randomUUID(),
        name,
        email: email ? normalizeContact(email) : null,
        phone: phone ? normalizeContact(phone) : null,
        behaviour: behaviour ?? null,
      }
      // Both contacts are checked before anything is written, so a taken one gives a 409 and not a
      // failure of the UNIQUE column.
      for (const contact of [person.email, person.phone])
        if (contact && accounts.findPerson(contact)) throw new Refusal(409, 'ALREADY_EXISTS', 'This contact is taken')
      insert(person, organisations)
      return person
    },
    setContact(personId, contact) {
      // Whatever isEmail refuses lands in the phone column, so the contact has to be checked
      // before. Only these two literals reach the SQL text.
      const column = isEmail(contact) ? 'email' : 'phone'
      state.run(`UPDATE people SET ${column} = ? WHERE id = ?`, normalizeContact(contact), personId)
    },
    removePerson(id) {
      state.transaction(() => {
        // Memberships go first, so this works whether or not the database enforces the cascade.
        // Sessions aren't touched; ending them is up to the caller, as account deletion does.
        state.run('DELETE FROM memberships WHERE person_id = ?', id)
        state.run('DELETE FROM people WHERE id = ?', id)
      })
    },
    memberships: (personId) =>
      state.all<MembershipRow>(`${MEMBERSHIP} WHERE m.person_id = ? ORDER BY m.position`, personId).map(toMembership),
    membership(id) {
      const row = state.get<MembershipRow>(`${MEMBERSHIP} WHERE m.id = ?`, id)
      return row ? toMembership(row) : null
    },
    // By rowid, since a text primary key gives no order of arrival.
    people: () => state.all<Person>('SELECT * FROM people ORDER BY rowid'),
  }

  // Only into an empty sandbox: an account that someone deleted here stays deleted.
  if (accounts.people().length === 0)
    for (const { id, name, email, phone, behaviour, organisations } of SEED_PEOPLE)
      insert(
        { id, name, email: email ?? null, phone: phone ?? null, behaviour: behaviour ?? null },
        organisations ?? [],
      )
  return accounts
}
