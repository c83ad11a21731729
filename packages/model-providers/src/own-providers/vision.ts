/*
 * Guesses from a model's name whether it takes pictures. The id is normalized, then tested for a
 * vision word and against two lists of prefixes; what matches nothing stays unknown.
 */
import { stripCodexGatewayWirePrefix } from '../model-categories.ts'

/**
 * The word must stand between separators: qwen3-vl and x-vl2 match, revision does not.
 */
const VISION_WORD = /(^|[-/])(vision|vl\d*)([-.]|$)/i
const BLIND = ['deepseek/deepseek-', 'deepseek-', 'z-ai/glm-5.2', 'glm-5.2']
const SEEING = [
  'anthropic/claude-',
  'claude-',
  'openai/gpt-',
  'gpt-',
  'google/gemini-',
  'gemini-',
  'xai/grok-',
  'grok-',
  'qwen/qwen2.5-vl',
  'qwen/qwen2.7-vl',
  'qwen/qwen3-vl',
  'qwen/qwen-vl',
  'moonshotai/kimi-k2-vision',
]

/**
 * Trimming comes first, so that a size such as [200k] or [1m] is at the very end and can be cut
 * off.
 */
export const normalizeVisionModelId = (modelId: string) =>
  stripCodexGatewayWirePrefix(modelId.trim().replace(/\[\d+[km]?\]$/i, ''))

/** A guess from the name, for models of which nobody says whether they see pictures. */
export function classifyVisionCapability(modelId: string): 'vision' | 'no-vision' | 'unknown' {
  const id = normalizeVisionModelId(modelId)
  const startsWithOneOf = (prefixes: string[]) => prefixes.some((prefix) => id.startsWith(prefix))
  // Comes before the prefixes, so deepseek-vl2 counts as seeing although deepseek- is on the blind
  // list.
  if (VISION_WORD.test(id)) return 'vision'
  if (startsWithOneOf(BLIND)) return 'no-vision'
  return startsWithOneOf(SEEING) ? 'vision' : 'unknown'
}

/**
 * Not the opposite of isKnownNoVisionModel: an unknown model gives false in both.
 */
export const isKnownVisionModel = (modelId: string) => classifyVisionCapability(modelId) === 'vision'
export const isKnownNoVisionModel = (modelId: string) => classifyVisionCapability(modelId) === 'no-vision'
