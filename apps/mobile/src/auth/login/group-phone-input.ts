import { CN_PHONE_LENGTH, CN_PHONE_PREFIX, sanitizeCnPhoneInput } from './login-input-rules'

const group = (digits: string) => [digits.slice(0, 3), digits.slice(3, 7), digits.slice(7)].filter(Boolean).join(' ')

/** A number as one reads it aloud, 138 0013 8000. What is corrected in the middle stays as typed, or the caret would jump. */
export function groupCnPhoneInput(before: string, typed: string): string {
  const isAtEnd = typed.startsWith(before) || before.startsWith(typed)
  const fits = /^[\d ]*$/.test(typed) && typed.replaceAll(' ', '').length <= CN_PHONE_LENGTH
  if (!isAtEnd && fits) return typed
  return group(sanitizeCnPhoneInput(typed))
}

/** The address that a code went to, as the user would write it. */
export function readableContact(contact: string): string {
  if (!contact.startsWith(CN_PHONE_PREFIX)) return contact
  return `${CN_PHONE_PREFIX} ${group(contact.slice(CN_PHONE_PREFIX.length))}`
}
