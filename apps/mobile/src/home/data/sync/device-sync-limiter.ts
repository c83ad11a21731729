export const HOME_DEVICE_SYNC_CONCURRENCY = 6

type Priority = 'foreground' | 'background'

/** At least one at a time; without a sensible number, the usual six. */
const normalizeConcurrency = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) ? Math.max(1, Math.floor(value)) : HOME_DEVICE_SYNC_CONCURRENCY

/** Runs jobs for many computers, few at once. Those that fill the list go before those that only decorate it. */
export class HomeDeviceSyncLimiter {
  readonly maxConcurrent: number
  active = 0
  private readonly queues: Record<Priority, (() => void)[]> = { foreground: [], background: [] }

  constructor(maxConcurrent: number = HOME_DEVICE_SYNC_CONCURRENCY) {
    this.maxConcurrent = normalizeConcurrency(maxConcurrent)
  }

  run<Result>(job: () => Promise<Result>, priority: Priority = 'background'): Promise<Result> {
    return new Promise((resolve, reject) => {
      this.queues[priority].push(() => {
        const settled = () => {
          this.active -= 1
          this.drain()
        }
        // A job that throws at once frees its place like any other.
        new Promise<Result>((start) => start(job())).then(resolve, reject).finally(settled)
      })
      this.drain()
    })
  }

  drain(): void {
    while (this.active < this.maxConcurrent) {
      const start = this.queues.foreground.shift() ?? this.queues.background.shift()
      if (!start) return
      this.active += 1
      start()
    }
  }
}

/** The computers whose tasks the home reads: those that can be opened, or only the one it is narrowed to. */
export function resolveHomeDeviceSyncIds(
  devices: readonly { canOpen: boolean; deviceId: string }[],
  scopedDeviceId: string | null,
): string[] {
  const ids = devices.filter(({ canOpen, deviceId }) => canOpen && deviceId).map(({ deviceId }) => deviceId)
  return [...new Set(ids)].filter((deviceId) => !scopedDeviceId || deviceId === scopedDeviceId)
}

export function diffHomeDeviceSyncScope(current: ReadonlySet<string>, next: readonly string[]) {
  return { acquire: next.filter((id) => !current.has(id)), release: [...current].filter((id) => !next.includes(id)) }
}
