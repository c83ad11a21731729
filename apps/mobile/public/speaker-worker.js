// Runs the models that tell voices apart, beside the page's own work.
import { env, InferenceSession, Tensor } from '/speech-runtime/ort.wasm.min.mjs'

env.wasm.wasmPaths = '/speech-runtime/'
env.wasm.numThreads = 1

const sessions = {}
/** The voice-activity model of the browser calls the same things by other names. */
const OTHER_NAMES = { x: 'input', output: 'prob', hn: 'new_h', cn: 'new_c' }

async function run(model, inputs) {
  const session = sessions[model]
  const named = session.inputNames.includes('input')
  const feeds = Object.fromEntries(
    Object.entries(inputs).map(([name, { data, dims }]) => [
      (named && OTHER_NAMES[name]) || name,
      new Tensor('float32', data, dims),
    ]),
  )
  if (session.inputNames.includes('sr')) feeds.sr = new Tensor('int64', BigInt64Array.of(16000n), [])
  const outputs = await session.run(feeds)
  return Object.fromEntries(
    Object.entries(outputs).map(([name, { data, dims }]) => [
      (named && OTHER_NAMES[name]) || name,
      { data: Float32Array.from(data), dims: [...dims] },
    ]),
  )
}

async function load(models) {
  for (const [name, bytes] of Object.entries(models)) sessions[name] = await InferenceSession.create(bytes)
  return {}
}

// One after the other: a session runs one thing at a time.
let turn = Promise.resolve()
self.onmessage = ({ data: { id, load: models, model, inputs } }) => {
  turn = turn.then(async () => {
    try {
      self.postMessage({ id, outputs: await (models ? load(models) : run(model, inputs)) })
    } catch (error) {
      self.postMessage({ id, error: String(error) })
    }
  })
}
