import { formatByteSize } from './preview-kinds'

export interface TransferSample {
  loaded: number
  /** 0 when nobody said. */
  total: number
  /** Null until there is enough to go by. */
  bytesPerSecond: number | null
}

const LEAST_MS = 500

/** Measures how fast a transfer has been lately. */
export function createTransferProgressMeter(windowMs = 3_000, now: () => number = Date.now) {
  let history: { at: number; loaded: number }[] = []
  return (loaded: number, total: number): TransferSample => {
    const at = now()
    // It began anew.
    if (loaded < (history.at(-1)?.loaded ?? 0)) history = []
    history.push({ at, loaded })
    while (history.length > 2 && at - (history[1]?.at ?? at) >= windowMs) history.shift()
    const [base = { at, loaded }] = history
    const elapsed = at - base.at
    return { loaded, total, bytesPerSecond: elapsed >= LEAST_MS ? ((loaded - base.loaded) * 1000) / elapsed : null }
  }
}

export const transferPercent = ({ loaded, total }: TransferSample): number =>
  total > 0 ? Math.min(100, Math.max(0, Math.floor((loaded / total) * 100))) : 0

/** "42% · 1.2 MB/s"; a transfer that stands still has no speed to tell. */
export function formatTransferProgress(sample: TransferSample): string {
  const rate = formatByteSize(Math.round(sample.bytesPerSecond ?? 0))
  const done = sample.total > 0 ? `${transferPercent(sample)}%` : formatByteSize(sample.loaded)
  return [done, rate && `${rate}/s`].filter(Boolean).join(' · ')
}
