import { seededRandom } from 'tamber-shared/seeded-random'
import { createMobileTamberTransport } from '@/device-link/provider/host-transport'
import { withdrawnOutboxInput } from '../delivery/outbox-decisions'
import { COMPUTER, type Phone, type World } from './outbox-world'

/** What a history came to, for the test to judge. */
export interface HistoryOutcome {
  /** Accepted by the phone and never taken back, in the order in which they were sent. */
  sent: string[]
  /** Taken back; the agent may have begun them before. */
  withdrawn: string[]
  /** Somebody rearranged the computer's queue. */
  isRearranged: boolean
  said: string[]
  /** What the phone still holds after everything has healed. */
  left: string[]
}

/**
 * A seed is a history: inputs sent, taken back, rearranged and steered, over a relay that loses, repeats, delays, reorders
 * and cuts, while the phone dies at any of its writes and the computer's program is killed and started again.
 */
export async function liveThrough(world: World, seed: number): Promise<HistoryOutcome> {
  const random = seededRandom(seed)
  const chance = (probability: number) => random() < probability
  const upTo = (count: number) => Math.floor(random() * count)
  const session = world.addSession()
  const sent: string[] = []
  const withdrawn: string[] = []
  let isRearranged = false

  const bad = random() * 0.3
  for (const kind of ['drop', 'repeat', 'delay', 'reorder'] as const)
    if (chance(0.6)) world.faults.add({ do: kind, chance: bad * random(), seed: upTo(1e9), ms: 20 + upTo(3_000) })

  const death = () => (chance(0.7) ? { atWrite: 1 + upTo(14), after: chance(0.5) } : null)
  let phone: Phone = world.startPhone(death())
  const revive = async () => {
    if (phone.isAlive) return
    await world.pass(upTo(2_000))
    phone = world.startPhone(death())
  }
  /** The user's deed, if the phone lives long enough for it. */
  const tryTo = async (deed: Promise<unknown>): Promise<boolean> => {
    let isDone = false
    deed.then(
      () => {
        isDone = true
      },
      () => undefined,
    )
    await world.pass(25)
    return isDone
  }
  const host = () => createMobileTamberTransport({ deviceId: COMPUTER, invoke: phone.runtime.operations.invoke })

  for (let step = 0, count = 0; step < 6 + upTo(8); step++) {
    await revive()
    const deed = random()
    const target = sent[upTo(sent.length)]
    if (deed < 0.48 || !target) {
      const clientId = `${seed}-${++count}`
      await tryTo(phone.send(session, clientId, `Please fail ${count}`))
      // Accepted is what stands on the disk, whether or not the phone lived to say so.
      if (world.isOnDisk(clientId) || world.said(session).includes(clientId) || phone.find(clientId))
        sent.push(clientId)
    } else if (deed < 0.63) {
      const held = phone.outbox.getSnapshot().filter((record) => !record.cleanupOutcome)
      const record = held[upTo(held.length)]
      if (!record) continue
      const { clientId } = record.item
      await tryTo(phone.outbox.update(record, withdrawnOutboxInput(record)))
      if (sent.includes(clientId)) withdrawn.push(...sent.splice(sent.indexOf(clientId), 1))
    } else if (deed < 0.7) {
      isRearranged = true
      const calls = [
        () => host().input.stop(session, { keepQueue: true, pauseQueue: true }),
        () => host().input.move(session, target, 0),
        () => host().input.resume(session),
      ]
      await tryTo((calls[upTo(calls.length)] as () => Promise<unknown>)())
    } else if (deed < 0.8) world.cut()
    else if (deed < 0.86) await world.restartHost(upTo(3_000))
    else if (deed < 0.91) phone.kill()
    else {
      // The computer hears, but its answers are lost until the phone gives up waiting for them.
      world.faults.add({ do: 'drop', from: COMPUTER, times: 20 + upTo(200) })
      await world.pass(upTo(90_000))
    }
    await world.pass(upTo(chance(0.3) ? 20_000 : 400))
  }

  // Everything heals: what was accepted has to arrive now.
  world.faults.clear()
  if (phone.isAlive) phone.kill()
  phone = world.startPhone()
  const isOver = () => phone.outbox.getSnapshot().length === 0
  await world.until(() => phone.runtime.state.published.get().status === 'online')
  await phone.outbox.ready()
  if (isRearranged) {
    await phone.runtime.operations.openLink(COMPUTER).catch(() => undefined)
  }
  const resumed = isRearranged ? resume() : null
  await world.until(isOver, 900_000)
  await resumed
  const left = phone.outbox.getSnapshot().map(({ item, state, error }) => `${item.clientId} ${state} ${error ?? ''}`)
  phone.kill()
  await world.pass(100)
  return { sent, withdrawn, isRearranged, said: world.said(session), left }

  async function resume(): Promise<void> {
    for (let tries = 0; tries < 5; tries++) {
      const isDone = await tryTo(host().input.resume(session))
      await world.pass(500)
      if (isDone) return
    }
  }
}
