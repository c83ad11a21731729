const WITHOUT_BLANKS = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\u3000-\u303f\uff00-\uffef]/u

/** Two words would run together here; scripts that are written without blanks need none. */
export const needsBlank = (before: string, after: string): boolean =>
  /[\p{L}\p{N}\p{Po}\p{Pe}]$/u.test(before) &&
  /^[\p{L}\p{N}]/u.test(after) &&
  !WITHOUT_BLANKS.test(before.slice(-1) + after.slice(0, 1))
