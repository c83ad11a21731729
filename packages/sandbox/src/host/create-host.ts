/*
 * Builds a computer from its options and wires the parts together. Requests from phones come in
 * through Phones, are looked up in one map of channels and run by the handler found there; pushes
 * go the other way. The parts share a single Desktop object, which is given to the agents and to
 * every channel group. Building only connects things; work begins with start.
 */
import { Agents } from './agent/agents.ts'
import type { ChannelHandler, Desktop } from './channel.ts'
import { CHANNEL_GROUPS } from './channels/all.ts'
import { InputQueues } from './input-queues.ts'
import { Interactions } from './interactions.ts'
import type { PhoneLink } from './phone-link.ts'
import { Phones } from './phones.ts'
import { Refusal } from './refusal.ts'
import { seedSessions } from './seeds.ts'
import { Sessions } from './sessions.ts'
import { HostStore } from './store.ts'
import type { Host, HostOptions } from './types.ts'
import { prepareWorkFolder } from './work-folder.ts'

/** One desktop computer: its store, its agents, and the channels by which phones reach both. */
export function createHost(options: HostOptions): Host {
  const { state, clock, relay, name, deviceId, accountId, workFolder } = options
  const channels = new Map<string, ChannelHandler>()
  // Looks the channel up at the time of the call, so Phones can be given this function while the
  // map is still empty.
  const invoke = (link: PhoneLink, channel: string, args: unknown[]) => {
    const handler = channels.get(channel)
    if (!handler) throw new Refusal('CHANNEL_NOT_ALLOWED', `${channel} is not open to phones`)
    return handler(args, link)
  }
  const phones = new Phones({ relay, clock, name, invoke })
  // Defined before the store and the sessions because they are built with it; it depends on phones
  // alone.
  const push: Desktop['push'] = (channel, payload, ownerStamp) => phones.push(channel, payload, ownerStamp)
  const store = new HostStore(state, deviceId, clock.now)
  // Agents needs the desktop and the desktop has a field for the agents, so the field is null
  // until the next statement fills it. Nothing may use desktop.agents before that.
  const desktop: Desktop = {
    options,
    store,
    push,
    sessions: new Sessions(store, push),
    inputs: new InputQueues(store),
    interactions: new Interactions(push),
    ownerStamp: { dataOwnerId: accountId, ownerGeneration: 1 },
    agents: null as unknown as Agents,
  }
  desktop.agents = new Agents(desktop, Number(process.env.SANDBOX_AGENT_PACE ?? 1))
  // Runs after the agents are set, as groups may take what they need from the desktop right away.
  // If two groups name the same channel, the later one replaces the earlier.
  for (const group of CHANNEL_GROUPS)
    for (const [channel, handler] of Object.entries(group(desktop))) channels.set(channel, handler)

  return {
    start() {
      prepareWorkFolder(workFolder)
      // Seeding follows the preparation of the folder, whose path it is given.
      seedSessions(store, workFolder, clock.now())
      // Turns left over from an earlier run are settled before phones can connect and before any
      // session moves on.
      desktop.agents.settleInterrupted()
      phones.start()
      // Goes through all sessions, those just seeded included, once the phones have been started.
      for (const session of store.sessions()) desktop.agents.advance(session.id)
    },
    async stop() {
      // The agents end first, while phones is still running.
      desktop.agents.kill()
      phones.stop()
    },
  }
}
