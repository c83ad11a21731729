const MCP_APP_MAX_HEIGHT = 5_000
const MIN_HEIGHT = 80
const WINDOW_MS = 2_000
const SAMPLES = 8

/** Takes the height that a page asks for, and stops listening to one that can't make up its mind. */
export class McpAppHeightGuard {
  private samples: { height: number; at: number }[] = []
  private locked: number | null = null

  accept(asked: number, at: number): number {
    if (this.locked !== null) return this.locked
    const height = Math.min(MCP_APP_MAX_HEIGHT, Math.max(MIN_HEIGHT, Math.ceil(asked)))
    this.samples = this.samples.filter((sample) => sample.at >= at - WINDOW_MS)
    if (this.samples.at(-1)?.height !== height) this.samples.push({ height, at })
    const last = this.samples.slice(-SAMPLES).map((sample) => sample.height)
    const turns = last.slice(2).every((next, place) => {
      const [before = 0, middle = 0] = last.slice(place)
      return (middle - before) * (next - middle) < 0
    })
    if (last.length === SAMPLES && turns) this.locked = last[0] ?? height
    return this.locked ?? height
  }
}
