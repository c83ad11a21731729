import { openRecordStore } from '../storage/indexed-db.web'

/** Small files are whole before this is full, and never touch the disk on the way. */
const BUFFER_BYTES = 1_048_576
const PROBE = 'probe'
const records = openRecordStore('zephyn.files')
/** Those of this page. */
const growing = new Set<string>()

interface GrowingFile {
  /** One piece after the other. */
  write(bytes: Uint8Array): Promise<void>
  /** What was written. It may be read until `dispose`. */
  finish(): Promise<Blob>
  dispose(): Promise<void>
}

/** The browser keeps the pieces of an unfinished blob in its memory: a film has to grow on the disk. */
export function createGrowingFile(): GrowingFile {
  const buffer = new Uint8Array(BUFFER_BYTES)
  let filled = 0
  let part: Promise<Part> | null = null

  async function empty(): Promise<void> {
    part ??= openPart()
    await (await part).append(buffer.slice(0, filled))
    filled = 0
  }
  return {
    async write(bytes) {
      for (let at = 0; at < bytes.length; ) {
        if (filled === BUFFER_BYTES) await empty()
        const next = bytes.subarray(at, at + BUFFER_BYTES - filled)
        buffer.set(next, filled)
        filled += next.length
        at += next.length
      }
    },
    async finish() {
      if (!part) return new Blob([buffer.slice(0, filled)])
      await empty()
      return (await part).finish()
    },
    dispose: async () => (await part)?.dispose(),
  }
}

interface Part {
  append(bytes: Uint8Array<ArrayBuffer>): Promise<void>
  finish(): Promise<Blob>
  dispose(): Promise<void>
}

const openFolder = async () =>
  (await navigator.storage.getDirectory()).getDirectoryHandle('growing-files', { create: true })

/** What a page has left behind that was closed while a file grew. The browser holds on to what another page writes. */
export async function removeAbandonedFiles(): Promise<void> {
  const folder = await openFolder()
  for await (const name of folder.keys()) if (!growing.has(name)) await folder.removeEntry(name).catch(() => undefined)
}

async function openDiskPart(): Promise<Part> {
  const folder = await openFolder()
  const name = crypto.randomUUID()
  growing.add(name)
  const file = await folder.getFileHandle(name, { create: true })
  const writable = await file.createWritable()
  return {
    append: (bytes) => writable.write(bytes),
    async finish() {
      await writable.close()
      return file.getFile()
    },
    async dispose() {
      growing.delete(name)
      await folder.removeEntry(name)
    },
  }
}

/** In private windows the browser's database keeps no copy of a file: with the file, all of it would be gone. */
async function keepsCopies(): Promise<boolean> {
  const part = await openDiskPart()
  await part.append(new Uint8Array(1))
  await records.put(PROBE, await part.finish())
  await part.dispose()
  const kept = await records.get<Blob>(PROBE)
  const isThere = kept?.arrayBuffer().then(
    () => true,
    () => false,
  )
  await records.delete([PROBE])
  return (await isThere) === true
}
let hasDisk: Promise<boolean> | null = null

async function openPart(): Promise<Part> {
  hasDisk ??= keepsCopies().catch(() => false)
  return (await hasDisk) ? openDiskPart() : openMemoryPart()
}

function openMemoryPart(): Part {
  const pieces: Blob[] = []
  return {
    append: async (bytes) => void pieces.push(new Blob([bytes])),
    finish: async () => new Blob(pieces),
    dispose: async () => void pieces.splice(0),
  }
}
