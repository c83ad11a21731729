/*
 * Rewrites the owner's list of own providers in the work folder so that it holds one entry with
 * the wanted number of made-up models, or no such entry.
 */
import type { Desktop } from '../desktop.ts'
import { readOwnProviders, writeOwnProviders } from './own-provider-file.ts'

const ID = 'bazaar'

/** The computer's owner signs in to one that resells everything there is; 0 models end that. */
export function offerModels({ options }: Pick<Desktop, 'options'>, count: number): void {
  // Output cost runs from 1 to 40 and starts over: model 40 costs 40, model 41 costs 1.
  const models = Array.from({ length: count }, (_, at) => ({
    ...{ id: `${ID}/model-${at + 1}`, name: `Bazaar ${at + 1}`, contextWindow: 200_000 },
    ...{ reasoning: true, reasoningEfforts: ['low', 'medium', 'high'] },
    discoveredCost: { input: 1, output: (at % 40) + 1 },
  }))
  // Dropping the old entry first means that a second call replaces it instead of doubling it.
  const others = (readOwnProviders(options.machine.disk, options.workFolder) ?? []).filter(({ id }) => id !== ID)
  const resold = {
    ...{ id: ID, name: 'Bazaar', key: 'sk-bazaar', address: 'https://bazaar.example/v1', models },
    protocols: { 'claude-code': 'anthropic-messages', codex: 'openai-responses', pi: 'openai-responses' },
  }
  writeOwnProviders(options.machine.disk, options.workFolder, count > 0 ? [...others, resold] : others)
}
