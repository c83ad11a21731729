/*
 * Turns the typed arguments into checked settings and holds the texts that explain them. Reading
 * goes in three steps: parseArgs sorts out names and types, then options that need --relay-for are
 * checked, then numbers and faults are converted. Whatever the user got wrong at any step ends in
 * a UsageError with a readable sentence. The sign-in lines are written once and stand in both the
 * welcome and the help. A new option needs its place in the interface, in the parser's list, in
 * the returned object and in the help text.
 */
import { parseArgs } from 'node:util'
import { agentHelp } from 'computer/agent/scenes'
import { GARDEN_CLUB } from './cloud/chat/seed-groups.ts'
import { SEED_PEOPLE } from './cloud/sign-in/seeds.ts'
import type { FrameFault } from './faults/frame-faults.ts'
import type { Sandbox } from './sandbox.ts'

/**
 * The settings after all checks. Optional keys are left out when the option was not given, rather
 * than set to undefined, so a test for the key and a test for the value agree.
 */
export interface CommandLine {
  /**
   * From 0 to 65535, where 0 asks for any free port; 4780 when nothing is given.
   */
  port: number
  web?: string
  /**
   * The file that carries accounts, devices and tasks over to the next start.
   */
  state?: string
  work?: string
  /**
   * Taken from --password, else from SANDBOX_PASSWORD, else the default; it holds for every
   * account.
   */
  password: string
  /**
   * In the order typed, since --fault may be repeated; an empty list when there are none.
   */
  faults: FrameFault[]
  /**
   * In seconds, at most 31,536,000, which is 365 days of 86,400 seconds.
   */
  tokenLifetime?: number
  /** Runs a relay of this person's own instead of the cloud. */
  relayFor?: string
  /** Phones in this machine's network reach it as well. */
  lan: boolean
  /**
   * Like lan and cloud, accepted only together with --relay-for.
   */
  oldRelay: boolean
  /** A sandbox's cloud, where the relay is offered to this person's other devices. */
  cloud?: string
  /**
   * Only reported here, not acted on. The other options are still checked, so a bad port next to
   * --help throws all the same.
   */
  help: boolean
}

/**
 * Marks a mistake in what was typed, as opposed to a failure of the program; its message is a
 * whole sentence that can be shown as it is.
 */
export class UsageError extends Error {}

const DEFAULT_PASSWORD = 'sandbox'

/**
 * Reads the arguments without the program's own name, as in process.argv.slice(2). Throws a
 * UsageError at the first thing that is wrong, so a returned object is complete and its numbers
 * lie within their limits.
 */
export function readCommandLine(args: string[]): CommandLine {
  let values: Record<string, string | boolean | string[] | undefined>
  // Only parseArgs stands inside the try. The checks further down throw sentences of their own,
  // which must not be cut and wrapped a second time.
  try {
    values = parseArgs({
      args,
      strict: true,
      allowPositionals: false,
      options: {
        port: { type: 'string' },
        web: { type: 'string' },
        state: { type: 'string' },
        work: { type: 'string' },
        password: { type: 'string' },
        fault: { type: 'string', multiple: true },
        'token-lifetime': { type: 'string' },
        'relay-for': { type: 'string' },
        lan: { type: 'boolean' },
        'old-relay': { type: 'boolean' },
        cloud: { type: 'string' },
        help: { type: 'boolean', short: 'h' },
      },
    }).values
  } catch (error) {
    // Keeps the first sentence of Node's message and drops its further advice: "Unexpected
    // argument 'x'. This command does not take positional arguments" becomes "Unexpected argument
    // 'x'. See --help."
    const sentence = error instanceof Error ? error.message.split(/\. |\n/)[0] : String(error)
    throw new UsageError(`${sentence}. See --help.`)
  }
  // Narrows a parsed value to a string. It gives undefined for an option that is absent, which
  // lets the defaults below work with ??.
  const text = (name: string) => (typeof values[name] === 'string' ? (values[name] as string) : undefined)
  const lifetime = text('token-lifetime')
  // Finds the first of these options that was given, in this order: with --cloud and --lan but no
  // --relay-for, the message names --lan. An absent option is undefined in the parsed values,
  // flags included.
  const needsRelay = (['lan', 'old-relay', 'cloud'] as const).find((name) => values[name] !== undefined)
  if (needsRelay && values['relay-for'] === undefined)
    throw new UsageError(`--${needsRelay} goes with --relay-for only.`)
  // The default port is a string because it takes the same way through wholeNumber as a typed one.
  // Flags become plain booleans, false when absent.
  return {
    port: wholeNumber('--port', text('port') ?? '4780', 65_535),
    ...(values.web !== undefined && { web: text('web') }),
    ...(values.state !== undefined && { state: text('state') }),
    ...(values.work !== undefined && { work: text('work') }),
    password: text('password') ?? process.env.SANDBOX_PASSWORD ?? DEFAULT_PASSWORD,
    faults: ((values.fault as string[] | undefined) ?? []).map(readFault),
    ...(lifetime !== undefined && { tokenLifetime: wholeNumber('--token-lifetime', lifetime, 31_536_000) }),
    ...(values['relay-for'] !== undefined && { relayFor: text('relay-for') }),
    lan: values.lan === true,
    oldRelay: values['old-relay'] === true,
    ...(values.cloud !== undefined && { cloud: text('cloud') }),
    help: values.help === true,
  }
}

/**
 * Accepts digits only, from 0 up to and including the limit; the option's name is used for the
 * message alone.
 */
function wholeNumber(option: string, text: string, limit: number): number {
  // Number by itself would also take "1e3", "0x10" or an empty text, which it reads as 0. The
  // pattern turns these away, along with signs and fractions.
  const value = /^\d+$/.test(text) ? Number(text) : Number.NaN
  // Asked this way round because every comparison with NaN is false: "80a" becomes NaN and is
  // refused here, whereas value > limit would let it pass. For the port, "65535" is good and
  // "65536" is not.
  if (!(value <= limit)) throw new UsageError(`${option} must be a whole number up to ${limit}, not "${text}".`)
  return value
}

/** `drop:0.1`, `delay:1:300` (milliseconds), each with `@seed` when a run is to be repeated. */
function readFault(text: string): FrameFault {
  // The parts have a fixed order: kind, chance, milliseconds, seed. "delay:1:300" gives chance 1
  // and 300 ms, and "drop:0.1@7" gives chance 0.1 and seed 7. A single number is read as the
  // chance, so milliseconds need a chance before them.
  const match = /^(drop|repeat|delay|reorder)(?::(\d+(?:\.\d+)?))?(?::(\d+))?(?:@(\d+))?$/.exec(text)
  if (!match) throw new UsageError(`--fault takes drop, repeat, delay or reorder, as in drop:0.1, not "${text}".`)
  const [, kind, chance, ms, seed] = match
  return {
    do: kind as FrameFault['do'],
    ...(chance && { chance: Number(chance) }),
    ...(ms && { ms: Number(ms) }),
    ...(seed && { seed: Number(seed) }),
  }
}

/**
 * Lists each seeded person by e-mail address, or by phone number where there is none, padded to 24
 * characters so that the descriptions line up. The password is a parameter because it can be
 * changed at the start.
 */
export const howToSignIn = (password: string) =>
  [
    `Sign in as one of these, with the password "${password}" or with the code that this console shows:`,
    ...SEED_PEOPLE.map(({ email, phone, about }) => `  ${(email ?? phone ?? '').padEnd(24)} ${about}`),
    'Any other e-mail address signs up as someone new.',
  ].join('\n')

/** For somebody who starts this for the first time. */
export const welcome = (
  { origin, sharedTask }: Pick<Sandbox, 'origin' | 'sharedTask'>,
  password: string,
) => `Open ${origin} in a browser.

${howToSignIn(password)}

Then open a task and write "Please run the tests": the agent asks before it does. Ask "What can you do?" for more.
Grace shares a task: open ${sharedTask} as Ada to work in it with her.
Dictation works too, but nobody here understands speech: whatever you say, sample words appear in step with it.
For a relay of Ada's own, run this in another terminal: npm start -- --relay-for ada --cloud ${origin}
What can go wrong on request: npm start -- --help
Ctrl-C ends it.`

/**
 * The defaults in this text (4780, 3600) are written by hand and do not follow the code, so a
 * change of the port in readCommandLine has to be repeated here. The group's id and the agent's
 * help are filled in from their modules, and the closing lines on signing in show the password in
 * use.
 */
export const helpText = (password: string) => `A small cloud, a relay and a computer for the app, on this machine only.

  --port <number>             where to listen (4780); 0 takes a free port
  --web <folder>              the built web app to serve
  --state <file>              keeps accounts, devices and tasks from one start to the next
  --work <folder>             holds the computers' work folders
  --password <text>           password of every account (or SANDBOX_PASSWORD)
  --token-lifetime <seconds>  how long an access token lasts (3600)
  --fault <kind>[:share[:ms]][@seed]
                              what goes wrong with frames between devices: drop, repeat, delay or reorder;
                              may stand several times, for example --fault drop:0.1@7 --fault delay:1:300
  --relay-for <person>        a relay of this person's own (such as ada) instead of the cloud, with a computer behind it;
                              prints the link by which a phone joins
  --lan                       phones in the same Wi-Fi reach that relay, too; nobody else can steer it
  --old-relay                 that relay knows nothing of encrypted connections
  --cloud <address>           another sandbox, where the person's phones find that relay by themselves, and whose people
                              may be guests in its shared tasks
  --help

${howToSignIn(password)}

Automations run by the clock (cronExpr "* * * * *" is every minute), and teammates change on their computers:
  npm run -w sandbox steer computers          names the computers
  npm run -w sandbox steer stopComputer <computer>
      turns one off, until startComputer; teammates who live there can move to another one
  npm run -w sandbox steer addAutomation <computer> '{"name":"Round","prompt":"What is thirsty?","cronExpr":"* * * * *"}'
      with "needsPlugin":"weather" each run fails until that plugin is there; runAutomation <computer> <id> begins it now
  npm run -w sandbox steer changeTeammate <computer> moss '{"stage":"profile"}'
      is being set up again; "stage":"failed" waits for another try, "moves":true goes on in another conversation,
      "leaves":true is gone, "isSpoilt":true has a record that nobody can read
  npm run -w sandbox steer changeTeammate <computer> fern '{"edits":{"memory:fern/1":{"body":"Never at noon."}}}'
      changes what it remembers while somebody edits it on a phone; {"fern":{"modelChain":"…"}} sets its models
  npm run -w sandbox steer hangAfterNextCall <computer> tamber:remote-resources:invoke
      does what the next form asks, and never says so

Another computer like that of Iris:
  npm run -w sandbox steer addComputer '{"accountId":"ada","name":"Showcase","isShowcase":true}'

A task leads a team of agents, also on Ada's second computer. Others join, answers are lost, changes refused, or the
computer is too old for teams:
  npm run -w sandbox steer addWorkers <computer> "Explain the watering rules" 4
  npm run -w sandbox steer hangAfterNextCall <computer> tamber:brume:create-worker
  npm run -w sandbox steer refuseNextCall <computer> tamber:brume:archive-worker
  npm run -w sandbox steer closeChannels <computer> '["tamber:brume:get-collab-policy"]'

Models of a computer's own stand in .zephyn/providers.json in its work folder; an address is enough:
  {"providers":[{"name":"Under the desk","address":"http://127.0.0.1:8000/v1"}]}
A new catalogue of models, or a bad one (older, damaged, huge, endless, silent):
  npm run -w sandbox steer publishModel '{"id":"gpt-7","name":"GPT-7"}'
  npm run -w sandbox steer troubleCatalog damaged

Plugins have pages, settings and a shop. "Garden notes" asks before it is installed, the new "Water meter" wants the
microphone, and "Soil probe" is withdrawn once somebody reads about it. The meter's twin tries to leave its page; its
button "Crash" ends its program. On Ada's second computer the calendar has crashed too often. SANDBOX_PLUGINS=<folder>
adds plugins of your own, a folder each as in packages/sandbox/plugins. Lost on the way:
  npm run -w sandbox steer delayNextAnswer <computer> tamber:remote-resources:invoke 60000
  npm run -w sandbox steer hangComputer <computer> 10000

Updates for phones, over https with a certificate of its own, while the sandbox runs:
  npm run -w sandbox steer offerUpdates '{"package":{"version":"1.1.0","buildNumber":2}}'
prints where they are. With "breakOffAt":0.4 the next download ends there, with "damaged":true it has a wrong byte, with
"hangs":true nothing is answered; an older "version" is an old one. "scripts" offers {"id","program"}.

A task of another person opens by the link that this prints; the title names the task on that computer (of a relay of
somebody's own: with SANDBOX_ORIGIN=<its address>, and the invitation is the link):
  npm run -w sandbox steer shareTask '{"deviceId":"8a64c2d9-71be-4f0d-8c35-93d5a0b6e421","title":"Sort the labels by name"}'

Ada and Grace share the group "Garden Club" in the cloud, with a bot each; Ada's computer hosts "Potting Shed". A bot that
is mentioned answers on its owner's computer, and waits while that is off. "plan" lets it propose steps for all bots;
in a "risky plan" the second step fails once. Somebody else writes there, or what can go wrong:
  npm run -w sandbox steer sayInGroup '{"groupId":"${GARDEN_CLUB}","from":"grace","text":"@Basil hello"}'
  npm run -w sandbox steer faultHttp '{"path":"/v1/conversations*","method":"POST","losesAnswer":true,"times":1}'
      the next message arrives, and its answer is lost; "status":429 and "retryAfterSeconds":5 refuse it instead
  npm run -w sandbox steer silenceChat        open sockets never say anything again
  npm run -w sandbox steer resetChatLog       what was kept of past changes is lost
  npm run -w sandbox steer removeFromGroup ${GARDEN_CLUB} ada

${agentHelp}`
