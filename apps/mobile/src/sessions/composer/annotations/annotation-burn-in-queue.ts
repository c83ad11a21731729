/*
 * Runs burn-in jobs strictly one after the other in a hidden page that the host mounts on demand.
 * A job waits in the list until the page reports ready, is injected, and is settled by the page's
 * answer, a timeout or the page's death. Every page has its own key, and messages under another
 * key are dropped. The page stays while jobs or warm holds need it; after a timeout or crash a
 * fresh one is mounted if jobs remain.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { createDeferred, type Deferred } from '@/lib/deferred'
import { type AnnotationBurnInRequest, parseAnnotationBurnInMessage } from './annotation-burn-in'

export const BURN_IN_TIMEOUT_MS = 30_000
export const WEBVIEW_READY_TIMEOUT_MS = 10_000
export const MAX_CONSECUTIVE_CRASH_REMOUNTS = 2

export type BurnInInput = Omit<AnnotationBurnInRequest, 'id'>
export interface BurnedImage {
  base64: string
  mimeType: string
  width: number
  height: number
}

/** Shows the hidden page. Every mount has a key of its own, and with it a new page. */
export interface BurnInHost {
  mount(key: number): void
  unmount(): void
  /** Hands the job to the page under that key; false when it is not there. */
  inject(key: number, request: AnnotationBurnInRequest): boolean
}

/**
 * Only the head of the list is ever dispatched, and it leaves the list before its page is
 * replaced, so no job is sent twice. The timer measures the time since dispatch, not the wait in
 * line.
 */
interface Job extends Deferred<BurnedImage> {
  id: string
  input: BurnInInput
  timer: Timer | null
  dispatched: boolean
}

/** Draws marks into pictures, one after the other, in a page that is there only while it is needed. */
export function createAnnotationBurnInQueue(
  host: BurnInHost,
  options: { readyTimeoutMs?: number; jobTimeoutMs?: number; clock?: Clock } = {},
) {
  const { readyTimeoutMs = WEBVIEW_READY_TIMEOUT_MS, jobTimeoutMs = BURN_IN_TIMEOUT_MS, clock = systemClock } = options
  let jobs: Job[] = []
  let jobCount = 0
  let mountCount = 0
  let mounted: number | null = null
  let isReady = false
  let readyTimer: Timer | null = null
  let warmHolds = 0
  /** After a failure a warm hold alone brings no page back. */
  let isWarmSuspended = false
  // Counts page deaths that cost a job, in a row; any answer to the running job resets it, even a
  // failed one, since it shows that the page lives.
  let crashes = 0

  function stopWaiting(): void {
    clock.clearTimeout(readyTimer)
    readyTimer = null
    isReady = false
  }
  function mount(): void {
    stopWaiting()
    mountCount += 1
    mounted = mountCount
    host.mount(mountCount)
  }
  function unmount(): void {
    stopWaiting()
    if (mounted === null) return
    mounted = null
    host.unmount()
  }
  function takeHead(): Job | undefined {
    const job = jobs.shift()
    clock.clearTimeout(job?.timer)
    return job
  }
  function failAll(text: string): void {
    const failed = jobs
    jobs = []
    for (const job of failed) {
      clock.clearTimeout(job.timer)
      job.reject(new Error(text))
    }
  }
  function armReadyTimer(): void {
    // One timer covers the whole wait for a page: jobs added later do not extend it. A page kept
    // warm without jobs has no limit.
    if (isReady || jobs.length === 0 || mounted === null || readyTimer) return
    readyTimer = clock.setTimeout(() => {
      readyTimer = null
      if (isReady || jobs.length === 0) return
      isWarmSuspended = true
      failAll('annotation burn-in webview failed to initialize')
      unmount()
    }, readyTimeoutMs)
  }
  // A new mount means a new key, so late messages from the old page are ignored. Without jobs the
  // page goes away even while a warm hold exists.
  function replacePage(): void {
    isWarmSuspended = true
    if (jobs.length === 0) unmount()
    else {
      mount()
      armReadyTimer()
    }
  }

  function dispatchHead(): void {
    const [job] = jobs
    if (!job || job.dispatched || !isReady || mounted === null) return
    const key = mounted
    job.dispatched = true
    job.timer = clock.setTimeout(() => {
      if (jobs[0] !== job) return
      takeHead()
      job.reject(new Error('annotation burn-in timed out'))
      replacePage()
    }, jobTimeoutMs)
    // A page that refuses the job is treated like one that died, which rejects this job and moves
    // on to the next page.
    if (!isInjected(key, { ...job.input, id: job.id })) handleProcessGone(key, 'webview unavailable')
  }
  function isInjected(key: number, request: AnnotationBurnInRequest): boolean {
    try {
      return host.inject(key, request)
    } catch {
      return false
    }
  }

  // Costs the head job, whether or not it was dispatched; those behind it move to a new page. With
  // a limit of 2, the third death in a row fails them all.
  function handleProcessGone(key: number, reason: string): void {
    if (key !== mounted) return
    stopWaiting()
    const text = `annotation burn-in webview terminated: ${reason}`
    const job = takeHead()
    if (job) {
      crashes += 1
      job.reject(new Error(text))
      if (crashes > MAX_CONSECUTIVE_CRASH_REMOUNTS) failAll(text)
    }
    replacePage()
  }

  return {
    burnIn(input: BurnInInput): Promise<BurnedImage> {
      jobCount += 1
      const job = { id: `burn-${jobCount}`, input, timer: null, dispatched: false }
      const pending: Job = { ...job, ...createDeferred<BurnedImage>() }
      jobs.push(pending)
      // A real job lifts the suspension, so a failed page does not block later work.
      isWarmSuspended = false
      if (mounted === null) mount()
      if (isReady) dispatchHead()
      else armReadyTimer()
      return pending.promise
    },

    /** Keeps the page loaded ahead of a job, until the returned function is called. */
    acquireWarm(): () => void {
      warmHolds += 1
      if (!isWarmSuspended && mounted === null) mount()
      // Makes each release count once, so that calling it twice cannot take away another caller's
      // hold.
      let isHeld = true
      return () => {
        if (!isHeld) return
        isHeld = false
        warmHolds = Math.max(0, warmHolds - 1)
        if (warmHolds > 0) return
        isWarmSuspended = false
        if (jobs.length === 0) unmount()
      }
    },

    handleMessage(key: number, text: string): void {
      const message = key === mounted ? parseAnnotationBurnInMessage(text) : null
      if (!message) return
      if ('ready' in message) {
        // Must come before the flag is set, because it also resets isReady.
        stopWaiting()
        isReady = true
        dispatchHead()
        return
      }
      const [job] = jobs
      // The answer of a job that already timed out no longer matches the head and is dropped.
      if (!job?.dispatched || job.id !== message.id) return
      takeHead()
      crashes = 0
      if (message.ok) {
        const { base64, mimeType, width, height } = message
        job.resolve({ base64, mimeType, width, height })
      } else job.reject(new Error(`annotation burn-in failed: ${message.error}`))
      if (jobs.length === 0) {
        if (warmHolds === 0) unmount()
      } else if (isReady) dispatchHead()
      else armReadyTimer()
    },

    handleProcessGone,

    dispose(): void {
      stopWaiting()
      failAll('annotation burn-in host unmounted')
      warmHolds = 0
      isWarmSuspended = false
      crashes = 0
      // Forgets the page without telling the host to unmount it. The mount count goes on, so a
      // later page cannot share a key with this one.
      mounted = null
    },
  }
}
