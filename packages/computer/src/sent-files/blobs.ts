import { digestOf } from 'tamber-shared/digest'
import type { Disk } from '../machine.ts'
import { join } from '../paths.ts'

const ADDRESS = /^zephyn-media:\/\/blobs\/([0-9a-f]{64}\.[a-z0-9]{1,16})$/

/** What a file needs to be named by its content. */
export interface NamedContent {
  sha256: string
  originalName?: string
}

/** Files named by their content: one address gives the same bytes for ever, to every phone. */
export class Blobs {
  readonly disk: Disk
  private readonly folder: string

  constructor(folder: string, disk: Disk) {
    this.folder = folder
    this.disk = disk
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
    return this.disk.stat(this.pathOf(name)) !== null
  }

  /** Gives the address of what has this content. The name only says what kind of file it is. */
  async keep(bytes: Uint8Array, originalName: string): Promise<string> {
    const name = this.nameOf({ sha256: digestOf(bytes), originalName })
    if (!this.has(name)) await this.write(name, bytes)
    return this.addressOf(name)
  }

  /** A half-written file never stands under its name. */
  async write(name: string, bytes: Uint8Array): Promise<void> {
    const part = `${this.pathOf(name)}.part`
    await this.disk.write(part, bytes)
    await this.disk.rename(part, this.pathOf(name))
  }
  /** Takes a file over that is complete. */
  async take(name: string, path: string): Promise<void> {
    await this.disk.rename(path, this.pathOf(name))
  }
}
