/*
 * Measures the same two jobs three times: over the plain relay, encrypted through the relay, and
 * encrypted past it. Each call of measure joins a network of its own, takes medians and stops its
 * runtime. The figures reported are ratios to the plain run, so the speed of the machine largely
 * cancels out.
 */
import { createRtcPeer } from 'computer/node/rtc-peer'
import { createDatagramRtcRuntime } from 'tamber-shared/direct-link/datagram-runtime'
import { it, onTestFinished } from 'vitest'
import { apiFetchRaw } from '@/auth/api-fetch'
import { joinNetwork } from '@/device-link/provider/testing/join-network'
import { lendDirectRuntime } from '@/device-link/skein/datagram-peers'
import { files } from '@/platform/files/files'
import { uploadMobileAttachmentFromFile } from '@/sessions/outbox/attachments/attachment-upload'
import { median, reportFigure } from '../../testing/figures'

/*
 * What a network of one's own costs beside the plain relay, with real sockets and both ends in one process: a message to
 * the computer and back, and a photo of 20 MB on its way to it.
 */

const MESSAGES = 300
/**
 * 20 × 1024² bytes.
 */
const PHOTO_BYTES = 20_971_520
const PHOTOS = 3

async function timed(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now()
  await work()
  return performance.now() - startedAt
}
async function repeat(times: number, work: () => Promise<unknown>): Promise<number> {
  // The first run is left out of the figures, as it also pays for whatever is set up once. Three
  // photos therefore mean four uploads.
  await work()
  const spent: number[] = []
  // One after the other, so that no run competes with the next for the same process.
  while (spent.length < times) spent.push(await timed(work))
  return median(spent)
}

async function measure(enabled: boolean) {
  const { computer, runtime } = await joinNetwork({ enabled, isOverheard: false })
  const message = await repeat(MESSAGES, () =>
    runtime.operations.invoke(computer, 'local-db:sessions:list', [1, 'all']),
  )

  const path = `${files.cacheDirectory}photo`
  await files.writeBytes(path, new Uint8Array(PHOTO_BYTES).fill(7))
  const photo = await repeat(PHOTOS, () =>
    uploadMobileAttachmentFromFile({ name: 'fern.png', size: PHOTO_BYTES, mimeType: 'image/png' }, path, {
      ...{ token: 'unused', deviceId: computer, deps: { request: apiFetchRaw } },
    }),
  )
  runtime.stop()
  return { message, photo }
}

it('a message and a photo, encrypted from end to end and over the plain relay', async () => {
  const plain = await measure(false)
  const relayed = await measure(true)
  // Lent only now: the two runs before must find no direct way. The function that
  // lendDirectRuntime returns is called when the test is over.
  onTestFinished(lendDirectRuntime(createDatagramRtcRuntime(createRtcPeer)))
  const direct = await measure(true)
  const report = (name: string, value: number, unit: string, goal: '≤ 1.5' | '≤ 2') =>
    reportFigure({ name, value, unit, goal })
  // With 2 ms over the plain relay and 3 ms encrypted, this reports 1.5, which just meets the
  // goal.
  report('a message there and back through the relay', relayed.message / plain.message, '× the plain relay', '≤ 1.5')
  report('a message there and back, past the relay', direct.message / plain.message, '× the plain relay', '≤ 1.5')
  report('a photo of 20 MB', relayed.photo / plain.photo, '× the plain relay', '≤ 2')
  console.log({ plain, relayed, direct })
})
