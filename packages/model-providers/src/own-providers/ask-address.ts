/*
 * Puts a fixed set of questions to one server at the same time and makes of the answers a list of
 * server kinds and a list of models. Questions that fail become undefined, so detection works with
 * whatever came back. The first kind found then decides which answers may add to the model list.
 */
import { readTextUpTo, untilAborted } from '../catalog/limited-answers.ts'
import {
  type DeploymentKind,
  type DeploymentProbeAnswers,
  detectDeploymentProviders,
  enrichDetectedModels,
  providerDeploymentRoot,
} from './deployment-detection.ts'
import { type DiscoveredModel, readModelList } from './discovered-models.ts'

/**
 * 4,194,304 bytes, applied to each answer separately.
 */
const LARGEST_ANSWER = 4 * 1_048_576
const PATIENCE_MS = 5_000

/** Where the usual servers say who they are. */
const QUESTIONS: Record<keyof DeploymentProbeAnswers, string> = {
  subPublic: '/api/v1/settings/public',
  subBilling: '/v1/sub2api/billing',
  liteReady: '/health/readiness',
  liteModels: '/model/info',
  lmModels: '/api/v1/models',
  lmGreeting: '/lmstudio-greeting',
  models: '/v1/models',
  llamaProps: '/props',
  vllmVersion: '/version',
}

export interface AskedAddress {
  kinds: DeploymentKind[]
  models: DiscoveredModel[]
}

export type AskServer = (
  url: string,
  init: { signal: AbortSignal; redirect: 'error'; headers: Record<string, string> },
) => Promise<Response>

/**
 * What sits at an address that somebody typed, and its models. The key goes nowhere else: no answer leads away from
 * there. Null when nothing there lists models.
 */
export async function askAddress(
  address: string,
  fetch: AskServer,
  { key, patienceMs = PATIENCE_MS }: { key?: string | undefined; patienceMs?: number } = {},
): Promise<AskedAddress | null> {
  const root = providerDeploymentRoot(address)
  if (root === undefined) return null
  // One signal serves all the questions, so the limit covers the whole round and not each request
  // in turn.
  const signal = AbortSignal.timeout(patienceMs)
  const headers: Record<string, string> = key ? { authorization: `Bearer ${key}` } : {}
  const ask = async (path: string): Promise<unknown> => {
    // A refused connection, a redirect, a timeout and bad JSON all end as undefined. A rejection
    // let through here would fail the Promise.all below and lose the other answers.
    try {
      const response = await untilAborted(fetch(root + path, { signal, redirect: 'error', headers }), signal)
      return response.ok ? JSON.parse(await untilAborted(readTextUpTo(response, LARGEST_ANSWER), signal)) : undefined
    } catch {
      return undefined
    }
  }
  const asked = await Promise.all(
    Object.entries(QUESTIONS).map(async ([name, path]) => [name, await ask(path)] as const),
  )
  const answers: DeploymentProbeAnswers = Object.fromEntries(asked)
  const kinds = detectDeploymentProviders(answers)
  const listed = readModelList(answers.models)
  // Kinds come in the order of DEPLOYMENT_PROVIDERS, so with two matches the earlier one is used
  // for enrichment.
  const [kind] = kinds
  const models = kind ? enrichDetectedModels(listed, kind, answers) : listed
  // A recognised server counts even with no models: an LM Studio that greets but lists nothing
  // gives kinds of lmstudio and an empty list.
  return models.length > 0 || kind ? { kinds, models } : null
}
