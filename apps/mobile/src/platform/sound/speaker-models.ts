/*
 * Runs the models in a native module that takes the data of all input tensors as one block of
 * bytes and gives each output back as base64. `run` derives names, dimensions and data from the
 * same object in the same order, because the block itself doesn't say where one tensor ends and
 * the next begins.
 */
import { decodeBase64 } from 'tamber-shared/base64'
import { findNativeModule } from '../device/native-module'
import type { ModelTensor, SpeakerModels } from './speaker-models-types'

interface NativeSpeakerOnnx {
  loadModels(vadPath: string, embeddingPath: string): Promise<void>
  unloadModels(): Promise<void>
  run(
    model: string,
    names: string[],
    dims: number[][],
    data: Uint8Array,
  ): Promise<Record<string, { dims: number[]; base64: string }>>
}

/**
 * Undefined until the first lookup; null afterwards means that the build lacks the module, and it
 * isn't looked for again.
 */
let found: NativeSpeakerOnnx | null | undefined
function native(): NativeSpeakerOnnx | null {
  if (found === undefined) found = findNativeModule<NativeSpeakerOnnx>('ZephynSpeakerOnnx')
  return found
}
function required(): NativeSpeakerOnnx {
  const module = native()
  if (!module) throw new Error('ZephynSpeakerOnnx native module is not available in this build')
  return module
}

const pathOf = (uri: string) => decodeURIComponent(uri.replace(/^file:\/\//, ''))

/**
 * Lays the tensors end to end: lengths 2 and 3 make 5 floats, the second tensor starts at index 2,
 * and 20 bytes are returned.
 */
function packFloat32(tensors: ModelTensor[]): Uint8Array {
  const all = new Float32Array(tensors.reduce((sum, { data }) => sum + data.length, 0))
  let at = 0
  for (const { data } of tensors) {
    all.set(data, at)
    at += data.length
  }
  return new Uint8Array(all.buffer)
}

function base64ToFloat32(base64: string): Float32Array {
  const bytes = decodeBase64(base64) ?? new Uint8Array()
  // Four bytes make one float, and an incomplete one at the end is dropped: 10 bytes give 2
  // floats.
  return new Float32Array(bytes.buffer, 0, bytes.byteLength >> 2)
}

export const speakerModels: SpeakerModels = {
  isAvailable: () => native() !== null,
  load: async ({ vad, embedding }) => required().loadModels(pathOf(vad), pathOf(embedding)),
  unload: async () => native()?.unloadModels(),
  async run(model, inputs) {
    const tensors = Object.values(inputs)
    const dims = tensors.map((tensor) => tensor.dims)
    const outputs = await required().run(model, Object.keys(inputs), dims, packFloat32(tensors))
    return Object.fromEntries(
      Object.entries(outputs).map(([name, output]) => [
        name,
        { dims: output.dims, data: base64ToFloat32(output.base64) },
      ]),
    )
  },
}
