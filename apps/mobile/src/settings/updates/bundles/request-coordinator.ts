/*
 * Runs requests for scripts one after the other and changes the request headers around each. A run
 * first settles the baseline, which tells the headers that belong to the scripts on the device,
 * then sets those of the asked channel, hands a guarded client to the caller's work and goes back
 * to the baseline's headers. A successful fetch replaces the baseline, so the headers restored
 * after it are those of the new scripts. The queue, the cached baseline, the last fetched id and
 * the last set headers are shared by the runs of one coordinator.
 */
import { OTA_CLIENT_ID_HEADER } from 'tamber-shared/updates'
import { withDeadline } from '@/lib/abort'
import { parseVersioned } from '@/lib/persisted-value'
import { readName, readOneOf } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import type { BundleClient } from '@/platform/updates/script-updates-types'
import { type UpdateChannel, updateChannelRequestHeaders } from '../channels/update-channel'

/** The same for all installations: nobody is followed by it. */
export const SHARED_OTA_CLIENT_ID = '00000000-0000-4000-8000-000000000000'
export const sharedOtaRequestHeaders = (channel: UpdateChannel): Record<string, string> => ({
  ...updateChannelRequestHeaders(channel),
  [OTA_CLIENT_ID_HEADER]: SHARED_OTA_CLIENT_ID,
})

/** With which headers the running scripts were fetched: the update module starts only those that fit its present ones. */
interface Baseline {
  /**
   * 'legacy' stands for the channel's headers alone, 'shared' for the same with the shared client
   * id added.
   */
  mode: 'legacy' | 'shared'
  updateId: string
  runtimeVersion: string
  updateUrl: string
  channel: UpdateChannel
}

export interface OtaRequest {
  updateUrl: string
  channel: UpdateChannel
  currentUpdateId: string | null
  currentRuntimeVersion: string | null
  checkTimeoutMs?: number
  fetchTimeoutMs?: number
}
interface CoordinatorPorts {
  readBaseline(): Promise<string | null>
  writeBaseline(text: string): Promise<void>
  /** The address is fixed in the build; only headers change. */
  setRequestHeaders(headers: Record<string, string>): void
  client: BundleClient
}

const CHECK_TIMEOUT_MS = 10_000
const FETCH_TIMEOUT_MS = 60_000

/**
 * Gives null when a field is missing, blank or not one of the known values, so a damaged record
 * counts as none. The update id is lowercased because the running id is compared in lower case
 * too.
 */
function readBaseline(text: string): Baseline | null {
  return parseVersioned(text, 1, (record) => {
    const mode = readOneOf(record.mode, ['legacy', 'shared'])
    const channel = readOneOf(record.channel, ['release', 'beta', 'canary'])
    const [updateId, runtimeVersion, updateUrl] = ['updateId', 'runtimeVersion', 'updateUrl'].map((name) => {
      const value = readName(record[name])
      return value?.trim() ? value : null
    })
    if (!mode || !channel || !updateId || !runtimeVersion || !updateUrl) return null
    return { mode, channel, updateId: updateId.toLowerCase(), runtimeVersion, updateUrl }
  })
}

const headersOf = ({ mode, channel }: Baseline) =>
  mode === 'shared' ? sharedOtaRequestHeaders(channel) : updateChannelRequestHeaders(channel)

const limited = <Result>(work: Promise<Result>, ms: number) =>
  withDeadline(work, ms, undefined, () => new Error(`ota-request-timeout(${ms}ms)`))

/** One request for scripts after the other, each with the headers of its channel and none left behind. */
export function createOtaRequestCoordinator({ client, setRequestHeaders, ...storage }: CoordinatorPorts) {
  const inOrder = createSerialQueue()
  let cached: Baseline | null = null
  /** They wait for the next start. Should others run after it, these have failed there and may be offered again. */
  let fetched: string | null = null
  // The headers last handed to the update module, as text; null until the first call, which
  // therefore goes through.
  let set: string | null = null

  function apply(headers: Record<string, string>): void {
    // Sorted, so that the same headers in another order give the same text and are not set again.
    const text = JSON.stringify(Object.entries(headers).sort())
    if (text === set) return
    setRequestHeaders(headers)
    set = text
  }
  async function save(baseline: Baseline): Promise<Baseline> {
    // Written before it is cached: when the storage fails, the old baseline stays in force and its
    // headers are the ones restored.
    await storage.writeBaseline(JSON.stringify({ version: 1, ...baseline }))
    cached = baseline
    return baseline
  }
  async function baselineOf(running: { updateId: string; runtimeVersion: string }, request: OtaRequest) {
    // A shared baseline fits whichever update runs under the same runtime version, a legacy one
    // just the exact update. So after 'new' was fetched as shared while 'old' runs, the baseline
    // still fits 'old'.
    const fits = (baseline: Baseline | null) =>
      baseline?.runtimeVersion === running.runtimeVersion &&
      (baseline.mode === 'shared' || baseline.updateId === running.updateId)
    if (cached && fits(cached)) return cached
    const stored = readBaseline((await storage.readBaseline()) ?? '')
    if (stored && fits(stored)) {
      cached = stored
      return stored
    }
    // Nothing known fits the running scripts, so they are taken to have come with the plain
    // headers of the channel asked for now, and that is stored for later runs.
    return save({ mode: 'legacy', ...running, updateUrl: request.updateUrl, channel: request.channel })
  }

  return {
    run<Result>(request: OtaRequest, work: (client: BundleClient) => Promise<Result>): Promise<Result> {
      // The caller's promise settles as soon as its work has ended, but the place in the queue is
      // held until the calls it began have ended too. Hence two promises rather than the queue's
      // own.
      return new Promise<Result>((resolve, reject) => {
        void inOrder(async () => {
          const runtimeVersion = request.currentRuntimeVersion?.trim()
          const updateId = request.currentUpdateId?.toLowerCase()
          if (!runtimeVersion) throw new Error('ota-request-runtime-version-unavailable')
          if (!updateId) throw new Error('ota-request-current-update-id-unavailable')
          const baseline = await baselineOf({ updateId, runtimeVersion }, request)
          // Looks at the cache when it is called, not here: a fetch during the run may have saved
          // a new baseline in between.
          const restore = () => apply(headersOf(cached ?? baseline))

          const calls: Promise<unknown>[] = []
          const track = <Answer>(call: Promise<Answer>) => {
            // The kept copy swallows failures, so that waiting for it at the end can't reject; the
            // caller still gets the original promise with its error.
            calls.push(call.catch(() => undefined))
            return call
          }
          // Compares trimmed and in lower case: with 'OLD' running, an offered 'old' is known. A
          // missing or blank id never is.
          const isKnown = (id: string | undefined) => {
            const offered = id?.trim().toLowerCase()
            return Boolean(offered) && (offered === updateId || offered === fetched)
          }
          const guarded: BundleClient = {
            async checkForUpdateAsync() {
              const check = await limited(
                track(client.checkForUpdateAsync()),
                request.checkTimeoutMs ?? CHECK_TIMEOUT_MS,
              )
              // An offer of the running or the already fetched scripts becomes "nothing
              // available", which spares the caller a needless fetch.
              return check.isAvailable && isKnown(check.manifest?.id) ? { isAvailable: false } : check
            },
            fetchUpdateAsync() {
              const fetching = async () => {
                const answer = await client.fetchUpdateAsync()
                if (!answer.isNew) return answer
                const id = answer.manifest?.id?.trim().toLowerCase()
                if (!id) throw new Error('ota-request-fetched-update-id-unavailable')
                if (isKnown(id)) return { isNew: false }
                const { updateUrl, channel } = request
                // The baseline has to be stored before the fetch counts as done, as the next start
                // needs the headers that go with these scripts. If the write fails, the fetch
                // fails and the id is not remembered, so it may be offered again.
                await save({ mode: 'shared', updateId: id, runtimeVersion, updateUrl, channel })
                fetched = id
                return answer
              }
              // The limit spans both the download and the saving of the baseline. Passing it
              // rejects for the caller, while the tracked work may still finish and save.
              return limited(track(fetching()), request.fetchTimeoutMs ?? FETCH_TIMEOUT_MS)
            },
            reloadAsync: () => client.reloadAsync(),
          }
          try {
            apply(sharedOtaRequestHeaders(request.channel))
            const result = await work(guarded)
            restore()
            resolve(result)
          } catch (error) {
            restore()
            reject(error)
          }
          // A call that outlived its limit still uses the headers of this run.
          await Promise.all(calls)
          // A late fetch may have changed the baseline since the first restore. If it has not, the
          // headers are the same and nothing is set.
          restore()
        }).catch(reject)
      })
    },
  }
}
