/*
 * Turns command-line arguments into a running sandbox or, with `relayFor`, into a self-hosted
 * relay. Both paths start a server, tie its end to signals, finish the setup and print the `ready`
 * line last, so whoever waits for that line finds the setup done. Errors of either path end in
 * `runCommand`, which prints them and sets the exit code.
 */
import { SEED_PEOPLE } from './cloud/sign-in/seeds.ts'
import type { ComputerOptions } from './computers.ts'
import { createSandboxControl } from './control-client.ts'
import { type CommandLine, helpText, howToSignIn, readCommandLine, UsageError, welcome } from './options.ts'
import { type Sandbox, startSandbox } from './sandbox.ts'
import { offerToAccount } from './self-hosted/account-offer.ts'
import { startSelfHostedRelay } from './self-hosted/self-hosted-relay.ts'
import { StateFileError } from './state.ts'

const EXIT_USAGE = 2
const COMPUTER = 'Home Computer'

/** The sandbox as a program: prints how to sign in and, once it listens, its address; ends with a signal. */
export async function runCommand(args: string[], createHost: ComputerOptions['createHost']): Promise<void> {
  // Outside the `try`, so that the message about a port in use can name it.
  let port = 0
  try {
    const options = readCommandLine(args)
    port = options.port
    if (options.help) {
      console.log(helpText(options.password))
      return
    }
    if (options.relayFor) {
      await runRelay(options.relayFor, options, createHost)
      return
    }
    const sandbox = await startSandbox({
      port,
      password: options.password,
      createHost,
      print: (line) => console.log(line),
      ...(options.web && { webFolder: options.web }),
      ...(options.state && { stateFile: options.state }),
      ...(options.work && { workFolder: options.work }),
    })
    // Comes before the control calls, so a signal that arrives during them closes the sandbox too.
    endWithSignals(sandbox)
    const control = createSandboxControl(sandbox.origin)
    for (const fault of options.faults) await control.faultFrames(fault)
    // Compared with undefined so that a lifetime of 0 is passed on as well.
    if (options.tokenLifetime !== undefined) await control.setAccessTokenLifetime(options.tokenLifetime)
    console.log(options.web ? welcome(sandbox, options.password) : howToSignIn(options.password))
    console.log(`ready ${sandbox.origin}`)
  } catch (error) {
    // An error that has no sentence of its own is printed whole, with its stack.
    console.error(sentenceFor(error, port) ?? error)
    process.exit(error instanceof UsageError ? EXIT_USAGE : 1)
  }
}

async function runRelay(accountId: string, options: CommandLine, createHost: ComputerOptions['createHost']) {
  // An id outside the seeds is accepted: the relay then gets no owner name and isn't offered to an
  // account.
  const person = SEED_PEOPLE.find(({ id }) => id === accountId)
  const relay = await startSelfHostedRelay({
    port: options.port,
    accountId,
    ...(person && { ownerName: person.name }),
    ...(options.cloud && { cloud: options.cloud }),
    computers: [COMPUTER],
    createHost,
    inNetwork: options.lan,
    isOld: options.oldRelay,
    print: (line) => console.log(line),
    // Beside what the cloud keeps at this port: neither knows the other's people and computers.
    ...(options.state && { stateFile: `${options.state}-relay` }),
    ...(options.work && { workFolder: `${options.work}-relay` }),
  })
  endWithSignals(relay)
  const { createJoinLink } = createSandboxControl(relay.origin)
  // The offer needs a cloud to go to and a seeded person whose contact serves as the user name.
  if (options.cloud && person)
    await offerToAccount({
      ...{ cloud: options.cloud, username: person.email ?? person.phone ?? '', password: options.password },
      ...{ relay: await (await fetch(`${relay.origin}/api/device-link/relay/info`)).json(), createJoinLink },
      deviceName: COMPUTER,
    })
  console.log(`Join it in the app's settings, under "Join a relay of your own", with this link:
  ${await createJoinLink()}`)
  console.log(`ready ${relay.origin}`)
}

/**
 * Null tells the caller that no short sentence fits.
 */
function sentenceFor(error: unknown, port: number): string | null {
  const code = (error as NodeJS.ErrnoException).code
  if (code === 'EADDRINUSE')
    return `Port ${port} is in use; name another one with --port, or take any free one with --port 0.`
  if (code === 'EACCES' || code === 'EROFS' || code === 'ENOTDIR') return `Not possible: ${(error as Error).message}.`
  return error instanceof UsageError || error instanceof StateFileError ? error.message : null
}

/**
 * The exit code tells how closing went: 0 when it finished, 1 when it failed or was cut short.
 */
function endWithSignals(sandbox: Sandbox): void {
  let ending = false
  for (const signal of ['SIGINT', 'SIGTERM'] as const)
    process.on(signal, () => {
      // A second signal is for someone who doesn't want to wait.
      if (ending) process.exit(1)
      ending = true
      sandbox.close().then(
        () => process.exit(0),
        (error) => {
          console.error(error)
          process.exit(1)
        },
      )
    })
}
