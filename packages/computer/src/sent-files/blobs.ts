import { existsSync } from 'node:fs'
import { mkdir, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

const ADDRESS = /^zephyn-media:\/\/blobs\/([0-9a-f]{64}\.[a-z0-9]{1,16})$/

/** What a file needs to be named by its content. */
export interface NamedContent {
  sha256: string
  originalName?: string
}

/** Files named by their content: one address gives the same bytes for ever, to every phone. */
export class Blobs {
  private readonly folder: string

  constructor(folder: string) {
    this.folder = folder
  }

  nameOf({ sha256, originalName = '' }: NamedContent): string {
    return `${sha256}.${/\.([a-z0-9]{1,16})$/.exec(originalName.toLowerCase())?.[1] ?? 'bin'}`
  }
  addressOf(name: string): string {
    return `zephyn-media://blobs/${name}`
  }
  nameIn(address: unknown): string | null {
    return typeof address === 'string' ? (ADDRESS.exec(address)?.[1] ?? null) : null
  }
  pathOf(name: string): string {
    return join(this.folder, name)
  }
  has(name: string): boolean {
    return existsSync(this.pathOf(name))
  }

  /** A half-written file never stands under its name. */
  async write(name: string, bytes: Uint8Array): Promise<void> {
    await mkdir(this.folder, { recursive: true })
    const part = `${this.pathOf(name)}.part`
    await writeFile(part, bytes)
    await rename(part, this.pathOf(name))
  }
  /** Takes a file over that is complete. */
  async take(name: string, path: string): Promise<void> {
    await mkdir(this.folder, { recursive: true })
    await rename(path, this.pathOf(name))
  }
}
