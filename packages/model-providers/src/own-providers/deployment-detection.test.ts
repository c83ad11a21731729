/*
 * Checks detection, enrichment, address handling, sign-in contracts and vision classification with
 * plain values and no network. The preset cases run against the bundled catalogue, so a change to
 * its deepseek or vllm entries can break them.
 */
import { expect, test } from 'vitest'
import { BUNDLED_CATALOG } from '../catalog/built-in-catalog.ts'
import {
  bindDetectedProvider,
  detectDeploymentProviders,
  enrichDetectedModels,
  matchOfficialProviders,
  providerDeploymentRoot,
} from './deployment-detection.ts'
import type { DiscoveredModel } from './discovered-models.ts'
import { providerOAuthContract, providerPresetOAuth } from './sign-in-presets.ts'
import { classifyVisionCapability } from './vision.ts'

const presets = BUNDLED_CATALOG.presets ?? []
/**
 * The cast hides a missing preset from the type checker; an unknown id would give undefined.
 */
const presetOf = (id: string) => presets.find((preset) => preset.id === id) as (typeof presets)[number]

test('each kind of server is known by its own answers', () => {
  const vllm = {
    vllmVersion: { version: '1' },
    models: { data: [{ id: 'm', root: 'm', owned_by: 'vllm', max_model_len: 9 }] },
  }
  const litellm = {
    liteReady: { litellm_version: '1', status: 'healthy', success_callbacks: [] },
    liteModels: { data: [{ model_name: 'm', litellm_params: {}, model_info: {} }] },
  }
  // The answers are spread with vllm first, yet litellm comes first in the result: the order is
  // that of DEPLOYMENT_PROVIDERS.
  expect(detectDeploymentProviders({ ...vllm, ...litellm })).toEqual(['litellm', 'vllm'])
  // An empty model list proves nothing by itself; the next case adds the greeting that settles it.
  expect(detectDeploymentProviders({ lmModels: { models: [] } })).toEqual([])
  expect(detectDeploymentProviders({ lmModels: { models: [] }, lmGreeting: { lmstudio: true } })).toEqual(['lmstudio'])
  // Null, a number and an array where records are expected must read as no sign and not throw.
  expect(detectDeploymentProviders({ subPublic: null, models: 7, llamaProps: [] })).toEqual([])
})

test('two entries of one model add only what both say', () => {
  const info = (max_input_tokens: number) => ({
    model_name: 'm',
    model_info: { max_input_tokens, supports_vision: true },
  })
  const known: DiscoveredModel[] = [{ id: 'm', name: 'M' }]
  const [model] = enrichDetectedModels(known, 'litellm', {
    liteModels: { data: [info(1), info(2)] },
  })
  // The input limits 1 and 2 differ, so no context window survives; the vision flag is the same in
  // both and stays.
  expect(model?.discoveredMetadata).toEqual({ supportsImageInput: true })
})

test.each([
  ['http://10.0.0.2:8000/v1/', 'http://10.0.0.2:8000'],
  ['https://a.example.com/v1/models', undefined],
  ['https://a.example.com/?x=1', undefined],
])('the root of %s is %s', (address, root) => {
  expect(providerDeploymentRoot(address)).toBe(root)
})

test('an address finds its preset and moves the preset to where the server is', () => {
  expect(matchOfficialProviders('https://api.deepseek.com/', presets).map((preset) => preset.id)).toContain('deepseek')
  expect(matchOfficialProviders('http://localhost:1/v1', presets)).toEqual([])
  const bound = bindDetectedProvider(presetOf('vllm'), 'codex', 'http://10.0.0.2:8000/v1')
  expect(bound?.runtimes.codex).toMatchObject({
    baseUrl: 'http://10.0.0.2:8000/v1',
    modelsUrl: 'http://10.0.0.2:8000/v1/models',
    baseUrlEditable: true,
  })
  // A path that ends in an endpoint has no deployment root, so there is nothing to bind to.
  expect(bindDetectedProvider(presetOf('vllm'), 'codex', 'http://10.0.0.2:8000/v1/chat/completions')).toBeUndefined()
})

test('sign-ins are recognised by their exact addresses', () => {
  // The second argument overrides single fields of a preset's sign-in, to show that one changed
  // field loses the contract.
  const contractOf = (presetId: string, more: object = {}) => {
    const oauth = providerPresetOAuth(presetId)
    return oauth && providerOAuthContract({ ...oauth, ...more })
  }
  expect(['openrouter', 'minimax-global', 'kimi-coding', 'openai-api'].map((id) => contractOf(id))).toEqual([
    'openrouter',
    'minimax',
    undefined,
    undefined,
  ])
  expect(contractOf('openrouter', { flow: 'device-code' })).toBeUndefined()
})

// Covers spaces around an id, a prefix before the slash and a bracketed suffix. The word vision
// inside television must not count.
test.each([
  ['deepseek-vl2', 'vision'],
  ['deepseek-v5', 'no-vision'],
  [' openai-codex/gpt-6[1m] ', 'vision'],
  ['Claude-sonnet', 'unknown'],
  ['television', 'unknown'],
])('%s: %s', (id, capability) => {
  expect(classifyVisionCapability(id)).toBe(capability)
})
