/*
 * Checks each masking rule on a sample text, including one whose harmless words merely resemble
 * labels and must come through unchanged.
 */
import { expect, test } from 'vitest'
import { redactSensitiveText } from './redaction'

/**
 * The key pattern must end in a word character, which is why the full stop after the key in one
 * sample survives.
 */
const KEY = 'sk-abcDEF123456'

test.each([
  [`Authorization: Bearer abc.def; retry\nnext: 1`, 'Authorization: [REDACTED]; retry\nnext: 1'],
  ['"proxy-authorization" (from env) = Basic eA==', '"proxy-authorization" (from env) = [REDACTED]'],
  ['Set-Cookie: a=1; b=2\nok', 'Set-Cookie: [REDACTED]\nok'],
  [`OPENAI_API_KEY=${KEY}.`, 'OPENAI_API_KEY=[REDACTED_KEY].'],
  [`{"api_key": "${KEY}", "model": "x"}`, '{"api_key": [REDACTED], "model": "x"}'],
  ['client secret: <abc def> password=hunter2, ok', 'client secret: [REDACTED] password=[REDACTED], ok'],
  ['token: Bearer abc.def', 'token: [REDACTED]'],
  ['sent bearer abc.def', 'sent Bearer [REDACTED]'],
  [`Incorrect API key provided: ${KEY}`, 'Incorrect API key provided: [REDACTED_KEY]'],
  ['GET https://a.example/x?a=1&access_token=abc#top', 'GET https://a.example/x?a=1&access_token=[REDACTED]'],
  ['using AIGW:abc-123, then', 'using aigw:[REDACTED], then'],
  ['12 tokens: fine, keyboard = yes', '12 tokens: fine, keyboard = yes'],
])('%s', (text, masked) => {
  expect(redactSensitiveText(text)).toBe(masked)
  // Masking twice must change nothing. If the label rule did not skip existing marks,
  // `KEY=[REDACTED_KEY]` would turn into `KEY=[REDACTED]]`.
  expect(redactSensitiveText(masked)).toBe(masked)
})
