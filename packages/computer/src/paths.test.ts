/*
 * Holds the project's own path functions against Node's posix ones, over every pair of samples.
 */
import { posix } from 'node:path'
import { expect, test } from 'vitest'
import * as paths from './paths.ts'

/**
 * Node keeps a trailing slash and normalize() drops it; "./a/" becomes "./a", while "/" alone
 * stays.
 */
const bare = (path: string) => path.replace(/(.)\/$/, '$1')

test('paths are taken apart and put together as machines do it', () => {
  const samples = [
    '/',
    '/a',
    '/a/b.txt',
    'a/b',
    'a/../../b',
    './a/',
    '/a//b/./c/../d.tar.gz',
    '.hidden',
    'x/.git',
    '..',
  ]
  for (const one of samples) {
    const plain = paths.normalize(one)
    expect(plain).toBe(bare(posix.normalize(one)))
    expect([paths.dirname(plain), paths.basename(plain), paths.extname(plain)]).toEqual([
      ...[posix.dirname(plain), posix.basename(plain), posix.extname(plain)],
    ])
    for (const other of samples) {
      expect(paths.join(one, other)).toBe(bare(posix.join(one, other)))
      expect(paths.resolve('/home/ada', one, other)).toBe(posix.resolve('/home/ada', one, other))
      // The "/r/" makes both paths absolute, as Node would otherwise bring in the working
      // directory.
      expect(paths.relative(`/r/${other}`, `/r/${one}`)).toBe(posix.relative(`/r/${other}`, `/r/${one}`))
    }
  }
})
