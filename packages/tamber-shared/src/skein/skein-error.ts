/** Its message is its code, so that it stays known through every layer that passes on only one of the two. */
export class SkeinError extends Error {
  readonly code: string

  constructor(code: string, options?: ErrorOptions) {
    super(code, options)
    this.name = 'SkeinError'
    this.code = code
  }
}
