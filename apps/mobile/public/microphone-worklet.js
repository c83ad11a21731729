// Gathers what the microphone hears into buffers of 16-bit samples, beside the page's own work.
const BUFFER_SAMPLES = 3200
/** The first one says that the microphone hears, and should say it soon. */
const FIRST_SAMPLES = 320

class Microphone extends AudioWorkletProcessor {
  constructor() {
    super()
    this.buffer = new Int16Array(BUFFER_SAMPLES)
    this.filled = 0
    this.wanted = FIRST_SAMPLES
    this.isOn = true
    this.port.onmessage = () => {
      this.isOn = false
      this.send()
      this.port.postMessage('last')
    }
  }

  send() {
    if (this.filled === 0) return
    const samples = this.buffer.slice(0, this.filled)
    this.filled = 0
    this.wanted = BUFFER_SAMPLES
    this.port.postMessage(samples.buffer, [samples.buffer])
  }

  process([input]) {
    for (const sample of input?.[0] ?? []) {
      if (!this.isOn) break
      this.buffer[this.filled++] = Math.max(-32768, Math.min(32767, Math.round(sample * 32768)))
      if (this.filled === this.wanted) this.send()
    }
    return this.isOn
  }
}

registerProcessor('microphone', Microphone)
