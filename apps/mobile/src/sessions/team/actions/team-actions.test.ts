/*
 * Checks that team changes stay truthful when answers get lost: a press makes one worker or
 * reports an error, never both. A pretend computer carries out or drops each request according to
 * a queue of faults, and a manual clock lets the waiting between reads pass at once. The last test
 * plays whole histories with random faults and a second phone.
 */
import { asRecord } from 'tamber-shared/read-record'
import { seededRandom } from 'tamber-shared/seeded-random'
import { parseBrumeTeamWorkers } from 'tamber-shared/team/team'
import { createWorkerLabel } from 'tamber-shared/team/worker-names'
import { beforeEach, describe, expect, it } from 'vitest'
import { DeviceLinkError } from '@/device-link/client/device-link-error'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { ManualClock } from '@/lib/manual-clock'
import { archiveBrumeWorker, createBrumeWorker, enableBrumeTeam } from './team-actions'
import { createTeamHost } from './team-host'
import { type BrumeWorkerForm, buildBrumeEnableOptions } from './worker-fields'

const FORM: BrumeWorkerForm = {
  ...{ role: ' Tester ', agent: 'codex', permissionMode: 'auto', initialTask: '' },
  model: { id: 'm', providerId: null, effort: null, fast: false },
}

/** A computer that does what it is asked, whatever becomes of its answers. */
class Computer {
  workers: { id: string; sessionId: string; label: string }[] = []
  /** For the next changes: refused, done with a lost answer, or never heard. */
  faults: ('lost' | 'unheard' | 'unsent' | Error | undefined)[] = []
  /**
   * Counts what reached the computer, without unsent requests and refused duplicate labels.
   */
  requests = 0
  /**
   * Stands in for the list of workers when set, for an answer that is no list.
   */
  listAnswer: unknown

  private readonly transport = {
    listAvailableAgents: async () => ['codex'],
    getCapabilities: async () => ({ supportsBrumeWorkerPermissionMode: true }),
    brume: { listWorkers: async () => this.listAnswer ?? this.workers },
  } as unknown as MobileTamberTransport

  readonly host = createTeamHost(
    'computer',
    this.transport,
    async <Result>(_: string, channel: string, args: unknown[] = []) => this.answer(channel, args) as Result,
  )

  private answer(channel: string, args: unknown[]): unknown {
    const wanted = asRecord(args.at(-1))?.label
    // Comes before a fault is taken from the queue, so a refused label leaves that fault for the
    // next try.
    if (wanted && this.workers.some(({ label }) => label === wanted)) throw new Error('[DUPLICATE_LABEL]')
    const fault = this.faults.shift()
    if (fault === 'unsent') throw new DeviceLinkError('NOT_CONNECTED', 'no way there')
    this.requests++
    if (fault instanceof Error) throw fault
    // An unheard request changes nothing and a lost one does its work, yet both end in the same
    // error below. The caller can tell them apart only by reading the list.
    const result = fault === 'unheard' ? null : this.act(channel, args)
    if (fault) throw Object.assign(new DeviceLinkError('DEVICE_OFFLINE', 'link closed'), { inFlight: true })
    return result
  }

  /**
   * Names the worker from the full current list, so it can take the very label that this phone is
   * about to ask for.
   */
  addFromAnotherPhone() {
    const label = createWorkerLabel(
      'tester',
      this.workers.map((worker) => worker.label),
    )
    this.workers.push({ id: `w-${label}`, sessionId: `theirs-${label}`, label })
  }

  private act(channel: string, args: unknown[]) {
    if (channel.endsWith('archive-worker')) this.workers = this.workers.filter(({ id }) => id !== args[1])
    else {
      const { label } = args.at(-1) as { label: string }
      this.workers.push({ id: `w-${label}`, sessionId: `s-${label}`, label })
      return { workerSessionId: `s-${label}` }
    }
  }
}

let computer: Computer
let clock: ManualClock
beforeEach(() => {
  computer = new Computer()
  clock = new ManualClock()
})
const settled = async <T>(work: Promise<T>) => {
  // A failure becomes its message, so the tests can tell it from a started worker by its type. The
  // catch is attached before the clock moves, so no rejection goes unhandled.
  const outcome = work.catch((error: Error) => error.message)
  // More than enough for the three pauses of 3 seconds between four reads.
  await clock.advance(60_000)
  return outcome
}
const create = () => settled(createBrumeWorker(computer.host, 'lead', FORM, [], clock))

describe('one press, one worker', () => {
  it('finds the worker whose answer was lost, instead of reporting a failure', async () => {
    computer.faults = ['lost']
    expect(await create()).toEqual({ workerSessionId: 's-tester' })
    // The worker was found by reading, not by asking a second time.
    expect(computer.requests).toBe(1)
  })
  it('says so when it was not made, and when nothing was sent', async () => {
    // Every read of the list comes back without the label, so the creation stays unconfirmed.
    computer.faults = ['unheard']
    expect(await create()).toContain('BRUME_CREATE_UNCONFIRMED')
    computer.faults = ['unsent']
    expect(await create()).toBe('no way there')
  })
  it('gives another name where one is taken', async () => {
    // Each refused label joins the taken ones, so the third try goes through, as tester-3.
    computer.faults = [new Error('[DUPLICATE_LABEL]'), new Error('[DUPLICATE_LABEL]')]
    expect(await create()).toEqual({ workerSessionId: 's-tester-3' })
  })
  it('passes on what the computer itself refuses', async () => {
    computer.faults = [new Error('[WORKER_LIMIT_HARD_EXCEEDED] full')]
    expect(await create()).toContain('WORKER_LIMIT_HARD_EXCEEDED')
  })
})

it('takes no other worker for the one that a new team was to begin with', async () => {
  computer.workers = [{ id: 'old', sessionId: 's-old', label: 'reviewer' }]
  const enable = () => settled(enableBrumeTeam(computer.host, 'lead', buildBrumeEnableOptions(FORM), clock))
  // The team exists already, so only a worker with the requested label would count. The list has
  // just the reviewer, and the refusal is passed on.
  computer.faults = [new Error('[ALREADY_EXISTS]')]
  expect(await enable()).toContain('ALREADY_EXISTS')
  // With a lost answer any worker fits, and the first in the list is the old one.
  computer.faults = ['lost']
  expect(await enable()).toEqual({ workerSessionId: 's-old' })
})

it('believes that a worker is gone only when a list says so', async () => {
  computer.workers = [{ id: 'w', sessionId: 's', label: 'l' }]
  // The first archive is done and the list confirms it. The second never happened, so the worker
  // is still listed. The third is done, but the answer to the list request is no list and proves
  // nothing.
  computer.faults = ['lost', 'unheard', 'lost']
  await archiveBrumeWorker(computer.host, 'lead', 'w')
  computer.workers = [{ id: 'w', sessionId: 's', label: 'l' }]
  await expect(archiveBrumeWorker(computer.host, 'lead', 'w')).rejects.toThrow('BRUME_ACTION_UNCONFIRMED')
  computer.listAnswer = { error: 'busy' }
  await expect(archiveBrumeWorker(computer.host, 'lead', 'w')).rejects.toThrow('BRUME_ACTION_UNCONFIRMED')
})

// The first case has a relative folder. In the second, null counts as a chosen agent location,
// since only undefined means that none was chosen, and this computer doesn't report support for
// that.
it.each([
  [{ executionDeviceId: 'mac', remoteDirMode: 'path' as const, remoteDir: 'src' }, 'must be absolute'],
  [{ agentDeviceId: null }, 'choosing the Worker agent location'],
])('sends nothing that the computer would not honour: %o', async (more, message) => {
  const work = createBrumeWorker(computer.host, 'lead', { ...FORM, ...more }, [], clock)
  await expect(work).rejects.toThrow(message)
  // Both errors come up before the first change is requested.
  expect(computer.requests).toBe(0)
})

it.each([1, 2, 3, 4, 5, 6, 7, 8])(
  'makes one worker a press, whatever is lost and whoever adds others: history %i',
  async (seed) => {
    // The seed fixes the whole history, so a failing number can be run again with the same events.
    const random = seededRandom(seed)
    const pick = <Value>(...values: Value[]) => values[Math.floor(random() * values.length)] as Value
    for (let press = 0; press < 12; press++) {
      // The phone's list is as old as its last look; meanwhile another one has added a worker of the same role.
      const seen = parseBrumeTeamWorkers(computer.workers)
      if (random() < 0.5) computer.addFromAnotherPhone()
      // Counted after the other phone's turn, so the rest of the list is what this press made.
      const before = computer.workers.length
      computer.faults = [pick('lost', 'unheard', 'unsent', undefined)]
      const outcome = await settled(createBrumeWorker(computer.host, 'lead', FORM, seen, clock))
      const made = computer.workers.slice(before).map(({ sessionId: workerSessionId }) => ({ workerSessionId }))
      // An error must leave no new worker behind, and a success exactly the one it names.
      expect(made).toEqual(typeof outcome === 'string' ? [] : [outcome])
    }
  },
)
