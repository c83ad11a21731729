/** Signed 16-bit little-endian samples, the channels of each moment side by side. */
export interface MicrophoneBuffer {
  bytes: Uint8Array
  sampleRate: number
  channels: number
}

export interface MicrophoneOptions {
  /** What is wished for; each buffer says what came. */
  sampleRate: number
  onBuffer(buffer: MicrophoneBuffer): void
  /** The system has taken the microphone away. */
  onEnded(): void
}

export interface OpenMicrophone {
  /** Completes once the last buffer has been handed on. */
  stop(): Promise<void>
}

export interface Permission {
  granted: boolean
}

export interface Microphone {
  isAvailable(): boolean
  /** Asks nobody. */
  getPermission(): Promise<Permission>
  requestPermission(): Promise<Permission>
  open(options: MicrophoneOptions): Promise<OpenMicrophone>
}
