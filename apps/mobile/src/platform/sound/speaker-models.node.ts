/*
 * Passes calls on to the models a test has provided. Without them `isAvailable` is false and
 * `unload` does nothing, while `load` and `run` reject.
 */
import type { SpeakerModels } from './speaker-models-types'

let given: SpeakerModels | null = null

/** Tests play a device that can run the models. */
export function provideSpeakerModels(models: SpeakerModels | null): void {
  given = models
}
function required(): SpeakerModels {
  if (!given) throw new Error('This device runs no models')
  return given
}

export const speakerModels: SpeakerModels = {
  isAvailable: () => given?.isAvailable() ?? false,
  load: async (files) => required().load(files),
  unload: async () => given?.unload(),
  run: async (model, inputs) => required().run(model, inputs),
}
