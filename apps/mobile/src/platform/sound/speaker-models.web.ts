/*
 * Runs the models in a web worker, which the first request starts and which is kept until `unload`
 * or an error. Requests are numbered, and `waiting` holds the promise of each until the answer
 * with its number arrives.
 */
import { files } from '../files/files'
import type { ModelTensor, SpeakerModels } from './speaker-models-types'

interface Answer {
  id: number
  outputs?: Record<string, ModelTensor>
  error?: string
}

let worker: Worker | null = null
let calls = 0
const waiting = new Map<number, { resolve(outputs: Record<string, ModelTensor>): void; reject(error: Error): void }>()

/** The worker reads its runtime only now: whoever never uses the filter never loads it. */
function open(): Worker {
  const opened = new Worker('/speaker-worker.js', { type: 'module' })
  const fail = () => {
    // A worker opened since then stays in place when an older one reports an error.
    if (worker === opened) worker = null
    for (const { reject } of waiting.values()) reject(new Error('The speaker models have stopped'))
    waiting.clear()
  }
  opened.onerror = fail
  opened.onmessage = ({ data: { id, outputs, error } }: MessageEvent<Answer>) => {
    const call = waiting.get(id)
    // An answer whose number is no longer waiting is dropped, as after a failure has emptied the
    // map.
    waiting.delete(id)
    if (outputs) call?.resolve(outputs)
    else call?.reject(new Error(error))
  }
  return opened
}

function ask(request: object): Promise<Record<string, ModelTensor>> {
  worker ??= open()
  // The count goes on when a new worker is opened, so no number stands for two requests.
  const id = ++calls
  const answer = new Promise<Record<string, ModelTensor>>((resolve, reject) => waiting.set(id, { resolve, reject }))
  worker.postMessage({ id, ...request })
  return answer
}

export const speakerModels: SpeakerModels = {
  isAvailable: () => typeof Worker !== 'undefined' && typeof WebAssembly !== 'undefined',
  async load({ vad, embedding }) {
    // Both files are read on the page, so the worker is sent bytes rather than paths.
    const [vadModel, embeddingModel] = await Promise.all([files.readBytes(vad), files.readBytes(embedding)])
    await ask({ load: { vad: vadModel, embedding: embeddingModel } })
  },
  async unload() {
    worker?.terminate()
    worker = null
  },
  run: (model, inputs) => ask({ model, inputs }),
}
