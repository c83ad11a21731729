export interface ModelTensor {
  data: Float32Array
  dims: number[]
}

/** Runs the two models that tell voices apart, beside the app's own work. */
export interface SpeakerModels {
  isAvailable(): boolean
  load(files: { vad: string; embedding: string }): Promise<void>
  unload(): Promise<void>
  run(model: 'vad' | 'embedding', inputs: Record<string, ModelTensor>): Promise<Record<string, ModelTensor>>
}
