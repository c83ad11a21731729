/** An error that callers tell apart by `code`, never by its words. */
export class CodedError extends Error {
  readonly code: string

  constructor(code: string, message: string = code, options?: ErrorOptions) {
    super(message, options)
    this.name = 'CodedError'
    this.code = code
  }
}
