import { randomUUID } from 'node:crypto'
import { AGENT_KINDS } from 'tamber-shared/agent-kind'
import { HOST } from 'tamber-shared/channels'
import { isRecord, type PlainRecord } from 'tamber-shared/is-record'
import { capabilitiesOf, isAgentKind, MODEL_PRICES, PROVIDERS } from '../data/models.ts'
import { conflict, invalidRequest } from '../refusal.ts'
import { fields, oneOf, text } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

type Favorite = PlainRecord & { uid: string }

/** Which models the computer can use, and which of them its owner likes. */
export const providerChannels: ChannelGroup = ({ store, push }) => {
  const favorites = () => store.value<Favorite[]>('model favorites', [])
  return [
    serve(HOST.listAvailableAgents, () => [...AGENT_KINDS]),
    serve(HOST.getCapabilities, ([agentKind]) => {
      if (!isAgentKind(agentKind)) throw invalidRequest('Unknown agent')
      return capabilitiesOf(agentKind)
    }),
    serve(HOST.listProviders, () => PROVIDERS),
    serve(HOST.getModelPricing, () => MODEL_PRICES),
    serve(HOST.getApiKeyPresent, () => ({ present: false })),
    serve('tamber:provider-share:received-catalogs', () => ({ shares: [], ready: true })),

    serve('tamber:model-favorites:get', () => favorites()),
    serve('tamber:model-favorites:apply', ([change]) => {
      const { kind, item, expected } = fields(change)
      const held = favorites()
      const at = held.findIndex((favorite) => isRecord(expected) && isSame(favorite, expected))
      const action = oneOf(kind, 'kind', ['add', 'update', 'remove'])
      if (action !== 'add' && at < 0) throw conflict('This favorite has changed meanwhile')
      if (action === 'add') held.push({ ...readFavorite(item), uid: randomUUID() })
      else if (action === 'remove') held.splice(at, 1)
      else {
        const next = readFavorite(item)
        const old = held[at] as Favorite
        if (next.providerId !== old.providerId || next.modelId !== old.modelId)
          throw invalidRequest('Favorite identity cannot change')
        held[at] = { ...next, uid: old.uid }
      }
      store.setValue('model favorites', held)
      push('tamber:model-favorites:changed', {})
    }),
  ]
}

function readFavorite(value: unknown): PlainRecord {
  const { providerId, modelId, agent, effort, fast } = fields(value, 'item')
  return {
    providerId: text(providerId, 'providerId', 512),
    modelId: text(modelId, 'modelId', 512),
    agent: oneOf(agent, 'agent', ['cc', 'codex', 'pi']),
    ...(effort !== undefined && { effort: text(effort, 'effort') }),
    ...((fast === true || fast === 'ultrafast') && { fast }),
  }
}

const isSame = (a: PlainRecord, b: PlainRecord) => {
  const keys = new Set([...Object.keys(a), ...Object.keys(b)])
  return [...keys].every((key) => a[key] === b[key])
}
