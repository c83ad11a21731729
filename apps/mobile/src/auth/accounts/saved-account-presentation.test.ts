/*
 * Checks which title, subtitle and picture an account gets, by changing a few fields of one
 * complete account for each case.
 */
import { expect, test } from 'vitest'
import { DISPLAY_BRAND_NAME } from '@/theme/brand'
import { presentSavedAccount } from './saved-account-presentation'

/**
 * Every field is filled, so a fallback shows up only where a case empties something.
 */
const account = {
  kind: 'personal' as const,
  displayName: 'Ada',
  email: 'ada@example.com',
  avatarUrl: 'face',
  orgName: 'Aurora',
  orgLogoUrl: 'logo',
}

test.each([
  ['a person', {}, ['Ada', 'ada@example.com', 'face']],
  ['an organisation', { kind: 'org' as const }, ['Aurora', 'Ada', 'logo']],
  // The person's picture would pass for the organisation's.
  [
    'an organisation without name and logo',
    { kind: 'org' as const, orgName: '', orgLogoUrl: null },
    ['Ada', 'Ada', null],
  ],
  ['an address alone', { displayName: '' }, ['ada@example.com', 'ada@example.com', 'face']],
  ['nothing to go by', { displayName: '', email: null, avatarUrl: '' }, [DISPLAY_BRAND_NAME, null, null]],
])('%s', (_name, fields, [title, subtitle, imageUrl]) => {
  // `toMatchObject` compares the named fields alone, so `isOrg` is not covered here.
  expect(presentSavedAccount({ ...account, ...fields })).toMatchObject({ title, subtitle, imageUrl })
})
