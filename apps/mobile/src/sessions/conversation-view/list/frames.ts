/** The moments at which the screen is drawn; a test holds them in its hand. */
export interface Frames {
  request(callback: () => void): number
  cancel(frame: number): void
}

export const screenFrames: Frames = {
  request: (callback) => requestAnimationFrame(callback),
  cancel: (frame) => cancelAnimationFrame(frame),
}
