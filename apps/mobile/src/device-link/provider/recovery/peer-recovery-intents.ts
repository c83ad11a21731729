/** Links that somebody asked for while the computer was away. A newer request outlives the recovery that served an older one. */
export class PeerRecoveryOpenIntentRegistry {
  private nextGeneration = 0
  private readonly generations = new Map<string, number>()

  /** 0 for an empty id. */
  request(deviceId: string): number {
    if (!deviceId) return 0
    this.nextGeneration += 1
    this.generations.set(deviceId, this.nextGeneration)
    return this.nextGeneration
  }
  getGeneration(deviceId: string): number | undefined {
    return this.generations.get(deviceId)
  }
  has(deviceId: string): boolean {
    return this.generations.has(deviceId)
  }
  complete(deviceId: string, generation: number): boolean {
    return this.generations.get(deviceId) === generation && this.generations.delete(deviceId)
  }
  cancel(deviceId: string): void {
    this.generations.delete(deviceId)
  }
  clear(): void {
    this.generations.clear()
  }
  deviceIds(): string[] {
    return [...this.generations.keys()]
  }
}
