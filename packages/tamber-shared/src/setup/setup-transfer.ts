/*
 * Reads unknown values into the request, the reply and the secret bundle of a setup transfer. Each
 * parser builds a new object from the fields it knows, so extra top-level members do not pass
 * through. A broken envelope throws `SETUP_TRANSFER_INVALID`, while single list entries that do
 * not fit are left out by the readers from `setup-values.ts`. The parsers keep no state; sealing,
 * opening and sending are left to the callers.
 */
import { isRecord, type PlainRecord } from '../is-record.ts'
import { matches, readName, readOneOf } from '../read-record.ts'
import { capsVersion } from './setup-snapshot.ts'
import {
  distinctTexts,
  isSetupId,
  isSetupIdOrNull,
  isSshHostId,
  isTextUpTo,
  isWebUrl,
  readRecords,
  textMap,
} from './setup-values.ts'

/** Carries the secrets of a setup from one computer to another, sealed; and an SSH key to the hosts of the first. */
export const SETUP_TRANSFER_CHANNEL = 'tamber:setup-transfer'
export const SETUP_TRANSFER_VERSION = 1
export const SETUP_TRANSFER_TIMEOUT_MS = 300_000
export const SETUP_TRANSFER_CONFIRM_MS = 120_000
/**
 * The first six count entries per list. `sealedBytes` is compared with the length of the sealed
 * text, whose allowed alphabet is ASCII, so one character is one byte.
 */
export const SETUP_TRANSFER_LIMITS = {
  providers: 64,
  mcpServers: 100,
  builtinKeys: 16,
  plugins: 300,
  sshHosts: 64,
  sealedBytes: 1_400_000,
}
export const SETUP_TRANSFER_BUILTIN_KEY_IDS = ['brave', 'tavily', 'mivo', 'gemini', 'openai-images'] as const
export type SetupBuiltinKeyId = (typeof SETUP_TRANSFER_BUILTIN_KEY_IDS)[number]

const PUBLIC_KEY = /^[A-Za-z0-9_-]{59}$/
/**
 * The key type must come first, which refuses a line with options such as `command="x"` before it.
 * After the key there is room for one comment without spaces, and for no second line.
 */
const SSH_PUBLIC_KEY_LINE = /^ssh-ed25519 [A-Za-z0-9+/]{68}(?: [A-Za-z0-9._@+-]{1,128})?$/
const MAX_SECRET_LENGTH = 16_384

export interface SetupPluginRef {
  wispId: string
  namespace: string | null
}
export interface SetupSecretsWanted {
  providers: string[]
  mcpServers: string[]
  builtinKeys: SetupBuiltinKeyId[]
  plugins: SetupPluginRef[]
}
export type SetupTransferRequest =
  | { action: 'caps' }
  | {
      action: 'transfer'
      requestId: string
      publicKey: string
      /**
       * Null means not wanted. A parsed transfer has at least one of `secrets` and `ssh`.
       */
      secrets: SetupSecretsWanted | null
      ssh: { publicKey: string; hosts: string[] } | null
    }
export interface SetupSshOutcome {
  host: string
  outcome: 'added' | 'present' | 'failed'
  code?: string
}
export interface SetupTransferReply {
  publicKey: string | null
  sealed: string | null
  ssh: SetupSshOutcome[] | null
}
/** What `sealed` holds. */
export interface SetupSecretBundle {
  providers: { id: string; config: PlainRecord; keys: Record<string, string> }[]
  mcpServers: { id: string; url: string; headers: Record<string, string>; token: string | null }[]
  builtinKeys: { id: SetupBuiltinKeyId; value: string }[]
  plugins: (SetupPluginRef & { secrets: Record<string, string> })[]
}

export function setupTransferCapsVersion(capabilities: unknown): number {
  return capsVersion(capabilities, 'setupTransfer')
}

export function isSetupTransferPublicKeyLine(value: unknown): value is string {
  return matches(SSH_PUBLIC_KEY_LINE, value)
}

export function parseSetupTransferRequest(value: unknown): SetupTransferRequest {
  if (isRecord(value) && value.action === 'caps') return { action: 'caps' }
  if (isRecord(value) && value.action === 'transfer') {
    const { requestId, publicKey } = value
    // Absent and null both mean not wanted, so that a part which is present but malformed can be
    // told apart from them below.
    const secrets = value.secrets ?? null
    const ssh = value.ssh ?? null
    const parsedSecrets = isRecord(secrets) ? readSecretsWanted(secrets) : null
    const parsedSsh = isRecord(ssh) ? readSsh(ssh) : null
    // A part that was given must also have parsed, and one must be there. With `secrets: []` and a
    // sound `ssh`, `parsedSecrets` is null though `secrets` is not, so the whole request is
    // refused instead of quietly losing its secrets. An empty record `{}` does parse, into four
    // empty lists, and counts as a part.
    const isWhole = (secrets === null || parsedSecrets) && (ssh === null || parsedSsh) && (parsedSecrets || parsedSsh)
    if (isWhole && matches(/^[A-Za-z0-9_-]{8,64}$/, requestId) && matches(PUBLIC_KEY, publicKey)) {
      return { action: 'transfer', requestId, publicKey, secrets: parsedSecrets, ssh: parsedSsh }
    }
  }
  throw new Error('SETUP_TRANSFER_INVALID')
}

export function parseSetupTransferReply(value: unknown): SetupTransferReply {
  if (!isRecord(value)) throw new Error('SETUP_TRANSFER_INVALID')
  // A malformed key or sealed text becomes null first and is judged as a pair afterwards. A valid
  // key with a sealed text that is too long therefore throws, while a reply with neither passes
  // and may carry SSH outcomes alone.
  const publicKey = matches(PUBLIC_KEY, value.publicKey) ? value.publicKey : null
  const text = readName(value.sealed, SETUP_TRANSFER_LIMITS.sealedBytes)
  const sealed = matches(/^[A-Za-z0-9_-]+$/, text) ? text : null
  // One without the other cannot be opened.
  if ((publicKey === null) !== (sealed === null)) throw new Error('SETUP_TRANSFER_INVALID')
  // The raw list is cut before reading, so unfit entries use up places too: a sound outcome in
  // place 65 is not reached. Null says that no list came, which differs from an empty one.
  const ssh = Array.isArray(value.ssh)
    ? readRecords(value.ssh.slice(0, SETUP_TRANSFER_LIMITS.sshHosts), SETUP_TRANSFER_LIMITS.sshHosts, readSshOutcome)
    : null
  return { publicKey, sealed, ssh }
}

/**
 * Only a value that is no record throws. Missing lists become empty and unfit entries drop out, so
 * a caller that needs to know what was lost must compare the result with what it asked for.
 */
export function parseSetupSecretBundle(value: unknown): SetupSecretBundle {
  if (!isRecord(value)) throw new Error('SETUP_TRANSFER_INVALID')
  const limits = SETUP_TRANSFER_LIMITS
  return {
    providers: readRecords(value.providers, limits.providers, ({ id, config, keys }) =>
      isSetupId(id) && isRecord(config) && config.id === id
        ? { id, config, keys: textMap(keys, 8, 64, MAX_SECRET_LENGTH) }
        : null,
    ),
    mcpServers: readRecords(value.mcpServers, limits.mcpServers, readMcpSecrets),
    builtinKeys: readRecords(value.builtinKeys, limits.builtinKeys, (key) => {
      const id = readOneOf(key.id, SETUP_TRANSFER_BUILTIN_KEY_IDS)
      const text = readName(key.value, MAX_SECRET_LENGTH)
      return id && text ? { id, value: text } : null
    }),
    plugins: readRecords(value.plugins, limits.plugins, (plugin) => {
      // A null `ref` is passed on and drops the plugin. Secrets that do not fit are left out one
      // by one here, and the plugin stays, unlike a server with unfit headers.
      const ref = readPluginRef(plugin)
      return ref && { ...ref, secrets: textMap(plugin.secrets, 32, 64, MAX_SECRET_LENGTH) }
    }),
  }
}

function readSecretsWanted(secrets: PlainRecord): SetupSecretsWanted {
  const limits = SETUP_TRANSFER_LIMITS
  return {
    providers: distinctTexts(secrets.providers, limits.providers, isSetupId),
    mcpServers: distinctTexts(secrets.mcpServers, limits.mcpServers, isSetupId),
    builtinKeys: distinctTexts(secrets.builtinKeys, limits.builtinKeys, isSetupId).filter(
      (id): id is SetupBuiltinKeyId => readOneOf(id, SETUP_TRANSFER_BUILTIN_KEY_IDS) !== null,
    ),
    plugins: readRecords(secrets.plugins, limits.plugins, readPluginRef),
  }
}

function readPluginRef({ wispId, namespace }: PlainRecord): SetupPluginRef | null {
  return isSetupId(wispId) && isSetupIdOrNull(namespace) ? { wispId, namespace } : null
}

/**
 * Unfit and repeated hosts fall away first, and only an empty remainder or a bad key line gives
 * null. That null makes the request parser refuse everything, wanted secrets included.
 */
function readSsh({ publicKey, hosts }: PlainRecord): { publicKey: string; hosts: string[] } | null {
  const known = distinctTexts(hosts, SETUP_TRANSFER_LIMITS.sshHosts, isSshHostId)
  return isSetupTransferPublicKeyLine(publicKey) && known.length > 0 ? { publicKey, hosts: known } : null
}

function readSshOutcome({ host, outcome, code }: PlainRecord): SetupSshOutcome | null {
  const known = readOneOf(outcome, ['added', 'present', 'failed'])
  if (!isSshHostId(host) || !known) return null
  // The code is a mere addition: one that does not fit, such as `bad code`, is omitted and the
  // outcome is kept. Spreading `false` adds nothing.
  return { host, outcome: known, ...(matches(/^[A-Z][A-Z0-9_]{1,63}$/, code) && { code }) }
}

/** Whole or not at all: a server with half of its headers would fail in ways that nobody understands. */
function readMcpSecrets(server: PlainRecord): SetupSecretBundle['mcpServers'][number] | null {
  const { id, token = null, headers: given = null } = server
  const url = readName(server.url, 4096)
  // `textMap` drops what does not fit without saying so; comparing its result with the given names
  // is what reveals a loss. Of 65 headers it keeps at most 64, so the last name is missing and the
  // server is refused.
  const headers = textMap(given, 64, 256, 4096)
  // For a value that is no record this list is empty and `every` would pass, hence the separate
  // check of `given` below.
  const names = isRecord(given) ? Object.keys(given) : []
  const areWhole =
    (given === null || isRecord(given)) && names.every((name) => Object.hasOwn(headers, name) && name === name.trim())
  const isToken = token === null || isTextUpTo(MAX_SECRET_LENGTH)(token)
  return isSetupId(id) && isWebUrl(url) && areWhole && isToken ? { id, url, headers, token } : null
}
