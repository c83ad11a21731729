import { asRecord, parseJson, readFitting, readTrimmed } from 'tamber-shared/read-record'
import type { Disk } from '../machine.ts'
import { dirname, join } from '../paths.ts'
import { utf8Text } from '../utf8-text.ts'

/** A provider as the computer's owner writes it down. A preset or an address is enough. */
export interface OwnProvider {
  id: string
  name?: string
  /** A vendor that the catalogue knows. */
  preset?: string
  address?: string
  key?: string
  headers?: Record<string, string>
  /** Without them, the server is asked. */
  models?: { id: string; name: string; [field: string]: unknown }[]
  /** The protocol in which each agent speaks to it; for servers that nobody knows. */
  protocols?: Record<string, string>
  /** The owner's other devices may use it too. */
  otherDevices?: boolean
  /** The accounts on all computers stand in for each other. */
  grouped?: boolean
}

const slug = (text: string) =>
  text
    .toLowerCase()
    .replace(/^https?:\/\//, '')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')

function readTexts(field: 'headers' | 'protocols', value: unknown): Partial<OwnProvider> {
  const texts = Object.entries(asRecord(value) ?? {}).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  )
  return texts.length > 0 ? { [field]: Object.fromEntries(texts) } : {}
}

function readProvider(value: unknown): OwnProvider | null {
  const { id, name, preset, address, key, headers, protocols, models, otherDevices, grouped } = asRecord(value) ?? {}
  const known = { preset: readTrimmed(preset), address: readTrimmed(address), name: readTrimmed(name) }
  const url = known.address !== null && URL.canParse(known.address) ? new URL(known.address) : null
  const hasAddress = url !== null
  // Everybody may see an id, and an address may hold a key beside its host and path.
  const ownId = slug(readTrimmed(id) ?? known.name ?? known.preset ?? (url ? url.host + url.pathname : ''))
  if (!ownId || !(known.preset || hasAddress) || (known.address !== null && !hasAddress)) return null
  const listed = readFitting(models, (model) => {
    const record = asRecord(model)
    const modelId = readTrimmed(record?.id)
    return record && modelId ? { ...record, id: modelId, name: readTrimmed(record.name) ?? modelId } : null
  })
  return {
    id: ownId,
    ...Object.fromEntries(Object.entries(known).filter(([, text]) => text !== null)),
    ...(readTrimmed(key) && { key: readTrimmed(key) as string }),
    ...readTexts('headers', headers),
    ...readTexts('protocols', protocols),
    ...(listed.length > 0 && { models: listed }),
    ...(otherDevices === true && { otherDevices }),
    ...(grouped === true && { grouped }),
  }
}

export const ownProviderFile = (home: string) => join(home, '.zephyn', 'providers.json')

export function writeOwnProviders(disk: Disk, home: string, providers: readonly Partial<OwnProvider>[]): void {
  disk.writeNow(ownProviderFile(home), `${JSON.stringify({ providers }, null, 2)}\n`, true)
}

/** Null for a file that is half written or broken. */
export function readOwnProviders(disk: Disk, home: string): OwnProvider[] | null {
  try {
    const file = asRecord(parseJson(utf8Text(disk.readNow(ownProviderFile(home)))))
    if (!Array.isArray(file?.providers)) return null
    const all = readFitting(file.providers, readProvider)
    // One id, one provider: the first holds.
    return all.filter(({ id }, at) => all.findIndex((other) => other.id === id) === at)
  } catch (error) {
    return (error as { code?: string }).code === 'ENOENT' ? [] : null
  }
}

/** The file in the owner's home in which their own providers stand. */
export class OwnProviderFile {
  providers: OwnProvider[] = []
  private readonly disk: Disk
  private readonly home: string
  private readonly onSaved: () => void
  private watcher: { close(): void } | null = null

  constructor(disk: Disk, home: string, onSaved: () => void) {
    this.disk = disk
    this.home = home
    this.onSaved = onSaved
  }

  /** False when it is open already. */
  open(): boolean {
    if (this.watcher) return false
    const folder = dirname(ownProviderFile(this.home))
    this.disk.makeFolder(folder)
    this.read()
    // The folder: many editors put a new file into the place of the old one.
    this.watcher = this.disk.watch(folder, (_event, name) => {
      if (name === 'providers.json' && this.read()) this.onSaved()
    })
    return true
  }
  close(): void {
    this.watcher?.close()
    this.watcher = null
  }

  /** False when nothing new stands there. */
  private read(): boolean {
    const before = JSON.stringify(this.providers)
    this.providers = readOwnProviders(this.disk, this.home) ?? this.providers
    return JSON.stringify(this.providers) !== before
  }
}
