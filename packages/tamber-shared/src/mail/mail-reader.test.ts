/*
 * Covers what a reader declaration must contain and which addresses it then claims.
 */
import { expect, test } from 'vitest'
import { mailReaderMatches, parseMailReader } from './mail-reader.ts'

/**
 * The host stands here twice to show that parsing drops duplicates.
 */
const reader = { tool: 'read', hosts: ['mail.garden.example', 'mail.garden.example'] }

// Each row replaces or adds one member of the valid reader.
test.each([{ hosts: [] }, { hosts: ['Mail.example'] }, { tool: '1' }, { markRead: false }])(
  '%j is no reader',
  (more) => {
    expect(parseMailReader({ ...reader, ...more })).toBeNull()
  },
)

test('a reader takes plain addresses of its own hosts only', () => {
  const parsed = parseMailReader(reader)
  expect(parsed).toEqual({ tool: 'read', hosts: ['mail.garden.example'] })
  const fits = (url: string) => parsed && mailReaderMatches(parsed, url)
  expect(fits('https://mail.garden.example/m/1')).toBe(true)
  const others = [
    'http://mail.garden.example/',
    'https://ada@mail.garden.example/',
    'https://mail.garden.example:8443/',
  ]
  // A subdomain of a listed host doesn't count as that host, and a bare host name is no URL at
  // all.
  for (const url of [...others, 'https://a.mail.garden.example/', 'mail.garden.example']) expect(fits(url)).toBe(false)
})
