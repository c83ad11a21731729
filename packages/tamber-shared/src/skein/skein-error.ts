import { CodedError } from '../coded-error.ts'

/** Its message is its code, so that it stays known through every layer that passes on only one of the two. */
export class SkeinError extends CodedError {
  constructor(code: string, options?: ErrorOptions) {
    super(code, code, options)
    this.name = 'SkeinError'
  }
}
