/** Small files are whole before this is full, and never touch the disk on the way. */
const BUFFER_BYTES = 1_048_576
/** The page may have been closed while a file grew. */
const LEFT_BEHIND_MS = 86_400_000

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
    part ??= openDiskPart().catch(openMemoryPart)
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

async function openDiskPart(): Promise<Part> {
  const root = await navigator.storage.getDirectory()
  const folder = await root.getDirectoryHandle('growing-files', { create: true })
  for await (const name of folder.keys())
    if (Date.now() - Number.parseInt(name, 10) > LEFT_BEHIND_MS) await folder.removeEntry(name).catch(() => undefined)
  const name = `${Date.now()}-${crypto.randomUUID()}`
  const file = await folder.getFileHandle(name, { create: true })
  const writable = await file.createWritable()
  return {
    append: (bytes) => writable.write(bytes),
    async finish() {
      await writable.close()
      return file.getFile()
    },
    dispose: () => folder.removeEntry(name),
  }
}

/** Private windows of some browsers have no disk to write on. */
function openMemoryPart(): Part {
  const pieces: Blob[] = []
  return {
    append: async (bytes) => void pieces.push(new Blob([bytes])),
    finish: async () => new Blob(pieces),
    dispose: async () => void pieces.splice(0),
  }
}
