/*
 * Drives the verdict cache with a clock moved by hand and a stat whose promises the test settles
 * one by one, so that it sees which paths are asked about and when. Five requests for four keys
 * show the sharing and the limit of three, and a rejected stat then gives an unknown verdict that
 * ends after 30 seconds.
 */
import { expect, test } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import { PathVerdicts } from './path-verdicts'

test('each path is asked about once, three at a time, and again some time after a failure', async () => {
  const clock = new ManualClock()
  const verdicts = new PathVerdicts(clock)
  const asked: string[] = []
  const answers = new Map<string, (kind: string | null) => void>()
  const stat = (path: string) => {
    asked.push(path)
    return new Promise<{ kind: string }>((resolve, reject) =>
      answers.set(path, (kind) => (kind ? resolve({ kind }) : reject(new Error('away')))),
    )
  }
  const ask = (path: string) => verdicts.verifyRemotePathCached(path, path, stat)
  const all = ['a', 'b', 'c', 'd', 'a'].map(ask)
  await settle()
  expect(asked).toEqual(['a', 'b', 'c'])
  answers.get('a')?.('dir')
  await settle()
  expect(asked).toEqual(['a', 'b', 'c', 'd'])
  answers.get('b')?.('file')
  answers.get('c')?.('socket')
  answers.get('d')?.(null)
  expect(await Promise.all(all)).toEqual(['directory', 'file', 'nonfile', 'unknown', 'directory'])

  const changed: string[] = []
  verdicts.subscribeRemotePathVerdictChange((key) => changed.push(key))
  expect(await ask('d')).toBe('unknown')
  // The failed path is answered from memory here, so the count stays at four.
  expect(asked).toHaveLength(4)
  await clock.advance(30_000)
  expect(changed).toEqual(['d'])
  void ask('d')
  await settle()
  expect(asked).toHaveLength(5)
})
