/*
 * Checks how pictures are loaded for a share, with loaders that answer, never answer or report
 * chosen sizes. Two tests go through `startImagePreparation`, where the time limit and cancelling
 * live, and move the clock by hand. The last one calls `prepareConversationShareImages` directly
 * to check loading once and the memory limits.
 */
import { expect, test } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import type { ShareLoadedImage } from '../records/share-message'
import { record } from '../share-samples'
import { startImagePreparation } from './image-preparation'
import { prepareConversationShareImages } from './prepare-share-images'

const place = { workdir: '/garden' }
const pictures = (...names: string[]) => names.map((name) => `![](${name})`).join(' ')
const square = (side: number): ShareLoadedImage => ({ uri: 'data:image/png,1', width: side, height: side })
/**
 * The loader gets a full address with the file's place in its `path` parameter; the last piece of
 * that is the name used in the message.
 */
const nameOf = (url: string) => new URL(url).searchParams.get('path')?.split('/').at(-1)

test('a picture that never comes keeps the others back for a while only', async () => {
  const clock = new ManualClock()
  // This promise never settles and takes no notice of the signal, so the time limit has to work
  // without the loader's help.
  const load = async (url: string) => (nameOf(url) === 'never.png' ? new Promise<null>(() => undefined) : square(10))
  const work = startImagePreparation([record('a', pictures('never.png', 'fern.png'))], load, place, clock)
  let done = false
  void work.result.then(() => {
    done = true
  })
  await clock.advance(19_999)
  expect(done).toBe(false)
  await clock.advance(1)
  // The keys are the names as the message wrote them, not the addresses that were loaded.
  expect([...((await work.result)[0]?.images?.keys() ?? [])]).toEqual(['fern.png'])
  expect(clock.pending).toBe(0)
})

test('whoever gives up gets nothing', async () => {
  const clock = new ManualClock()
  const work = startImagePreparation([record('a', pictures('a.png'))], () => new Promise(() => undefined), place, clock)
  // Lets the loading begin, so that `cancel` meets a load under way.
  await settle()
  work.cancel()
  expect(await work.result).toEqual([])
  expect(clock.pending).toBe(0)
})

test('a picture is loaded once for all messages, and what does not fit into memory is left out', async () => {
  const loaded: (string | undefined)[] = []
  // 2,001 × 2,001 is 4,004,001 pixels, just over the 4,000,000 for one picture; 2,000 × 2,000
  // meets that limit exactly.
  const sides: Record<string, number> = { 'huge.png': 2_001, 'large.png': 2_000, 'small.png': 100 }
  const messages = [
    record('a', pictures('huge.png', 'large.png', 'small.png')),
    record('a', pictures('large.png', 'large.png')),
  ]
  const prepared = await prepareConversationShareImages(
    messages,
    async (url) => {
      loaded.push(nameOf(url))
      return square(sides[nameOf(url) ?? ''] ?? 0)
    },
    place,
  )
  // `large.png` stands in both messages, three times in all, and is still asked for once.
  expect(loaded).toEqual(['huge.png', 'large.png', 'small.png'])
  // Two more uses of the large one would be too much.
  expect(prepared.map(({ images }) => [...(images?.keys() ?? [])])).toEqual([['large.png', 'small.png'], []])
})
