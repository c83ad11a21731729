/*
 * Calls one method of the sandbox control, named on the command line, and prints its result as
 * JSON. It exits with 2 when the name is unknown and with 1 when the call fails.
 */
import { SANDBOX_ORIGIN } from 'tamber-shared/secure-url'
import { createSandboxControl } from './control-client.ts'

/** The control of tests as a command: `npm run -w sandbox steer closeConnections '{"code":1013}'`. */
const origin = process.env.SANDBOX_ORIGIN ?? SANDBOX_ORIGIN
const [name = '', ...values] = process.argv.slice(2)
const actions = Object.entries(createSandboxControl(origin)) as [string, (...args: unknown[]) => Promise<unknown>][]
const action = actions.find(([candidate]) => candidate === name)?.[1]

/**
 * Plain words need no JSON quotes: `abc` stays text, while `12` becomes a number.
 */
const readValue = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

if (!action) {
  const names = actions.map(([candidate]) => candidate).join(', ')
  console.error(
    `Name one of these, with its arguments as JSON: ${names}. SANDBOX_ORIGIN says where (${SANDBOX_ORIGIN}).`,
  )
  process.exit(2)
}
try {
  console.log(JSON.stringify((await action(...values.map(readValue))) ?? 'done', null, 2))
} catch (error) {
  const { message, cause } = error as Error
  console.error(cause ? `No sandbox answers at ${origin}.` : message)
  process.exit(1)
}
