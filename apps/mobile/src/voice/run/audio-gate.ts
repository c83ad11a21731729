import type { AudioTrace } from '../recognition/asr-provider'

export type EmitAudio = (chunk: Uint8Array, trace: AudioTrace) => void

/** Stands between the microphone and the recognition, and may silence what is not meant for it. */
export interface AudioGate {
  begin(emit: EmitAudio): void
  push(chunk: Uint8Array, trace: AudioTrace): void
  finish(): Promise<void>
  abort(): void
}

/** Takes sound before it is known whether there is a gate. One that can't be made lets everything through. */
export class MobilePendingAudioGate implements AudioGate {
  private ready = false
  private pending: { chunk: Uint8Array; trace: AudioTrace }[] = []
  private gate: AudioGate | null = null
  private emit: EmitAudio | null = null
  private readonly resolved: Promise<void>

  constructor(gate: Promise<AudioGate | null | undefined>, onError?: (error: unknown) => void) {
    this.resolved = gate
      .catch((error) => {
        onError?.(error)
        return null
      })
      .then((made) => {
        this.gate = made ?? null
        this.ready = true
        if (this.emit) this.gate?.begin(this.emit)
        for (const { chunk, trace } of this.pending.splice(0)) this.push(chunk, trace)
      })
  }

  begin(emit: EmitAudio): void {
    this.abort()
    this.emit = emit
    if (this.ready) this.gate?.begin(emit)
  }
  push(chunk: Uint8Array, trace: AudioTrace): void {
    if (!this.emit) return
    if (!this.ready) this.pending.push({ chunk, trace })
    else if (this.gate) this.gate.push(chunk, trace)
    else this.emit(chunk, trace)
  }
  async finish(): Promise<void> {
    await this.resolved
    if (this.emit) await this.gate?.finish()
  }
  abort(): void {
    this.emit = null
    this.pending = []
    this.gate?.abort()
  }
}
