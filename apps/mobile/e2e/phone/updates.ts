import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

type Request = (url: string, init: { headers?: Record<string, string> }) => Promise<Response>
interface Kept {
  /** The newest scripts that were loaded; their program lies beside. */
  loaded: string | null
  /** Scripts that did not get to their first screen. */
  failed: string[]
  headers: Record<string, string>
}

const NEW: Kept = { loaded: null, failed: [], headers: {} }
const RUNTIME_VERSION = '1.0.0'
const EMBEDDED = 'embedded'

/** How the system brings new scripts and new packages. What was loaded outlives the app. */
export class Updates {
  /** Packages that were handed to the system's installer, by their version. */
  readonly installed: string[] = []
  /** From which byte on packages were asked for. */
  readonly downloads: number[] = []
  isInstallerAllowed = true
  /** The app wants to be started anew. */
  wantsRestart = false
  readonly runs: string
  private readonly folder: string
  private readonly request: Request
  private readonly server: string | null

  constructor(folder: string, server: string | null, request: Request) {
    this.folder = folder
    this.server = server
    this.request = request
    const { loaded, failed } = this.kept
    this.runs = loaded && !failed.includes(loaded) ? loaded : EMBEDDED
  }

  private get kept(): Kept {
    const path = join(this.folder, 'updates.json')
    return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : NEW
  }
  private keep(change: Partial<Kept>): void {
    writeFileSync(join(this.folder, 'updates.json'), JSON.stringify({ ...this.kept, ...change }))
  }

  /** So much of a package has come. */
  get packageBytes(): number {
    const folder = join(this.folder, 'cache/zephyn-updates')
    const names = existsSync(folder) ? readdirSync(folder) : []
    return Math.max(0, ...names.map((name) => statSync(join(folder, name)).size))
  }

  get runsEmbedded(): boolean {
    return this.runs === EMBEDDED
  }
  /** The program to start: the newest that has not failed, or the one that came with the app. */
  choose(embedded: string): string {
    return this.runsEmbedded ? embedded : readFileSync(join(this.folder, `${this.runs}.js`), 'utf8')
  }
  /** The system falls back to older scripts at the next start. */
  noteFailedStart(): void {
    if (!this.runsEmbedded) this.keep({ failed: [...this.kept.failed, this.runs] })
  }

  private async offered() {
    const answer = await this.request(`${this.server}/manifest`, { headers: this.kept.headers })
    return answer.status === 200
      ? ((await answer.json()) as { id: string; launchAsset: { url: string; hash: string } })
      : null
  }

  get modules() {
    return {
      ExpoUpdates: {
        ...{ isEnabled: this.server !== null, updateId: this.runs, runtimeVersion: RUNTIME_VERSION, channel: '' },
        ...{ checkAutomatically: 'NEVER', isEmergencyLaunch: false, emergencyLaunchReason: null },
        ...{ isEmbeddedLaunch: this.runsEmbedded, launchDuration: null, initialContext: {} },
        checkForUpdateAsync: async () => {
          const manifest = await this.offered()
          const isAvailable = manifest !== null && manifest.id !== this.runs
          return isAvailable ? { isAvailable, manifestString: JSON.stringify(manifest) } : { isAvailable }
        },
        fetchUpdateAsync: async () => {
          const manifest = await this.offered()
          if (!manifest) return { isNew: false }
          const program = await (await this.request(manifest.launchAsset.url, {})).text()
          if (createHash('sha256').update(program).digest('base64url') !== manifest.launchAsset.hash)
            throw new Error('The scripts are damaged')
          writeFileSync(join(this.folder, `${manifest.id}.js`), program)
          // Whoever asks for them again gives them another chance.
          this.keep({ loaded: manifest.id, failed: this.kept.failed.filter((id) => id !== manifest.id) })
          return { isNew: true, manifestString: JSON.stringify(manifest) }
        },
        reload: async () => {
          this.wantsRestart = true
        },
        setUpdateRequestHeadersOverride: (headers: Record<string, string>) => this.keep({ headers }),
      },
      ZephynAppInstaller: {
        isSupported: () => true,
        hasPermission: async () => this.isInstallerAllowed,
        requestPermission: async () => undefined,
        installerPackageName: () => null,
        verify: async (path: string, sha256: string, size: number) => {
          const bytes = readFileSync(fileURLToPath(path))
          if (bytes.length !== size || createHash('sha256').update(bytes).digest('hex') !== sha256)
            throw new Error('The package is damaged')
        },
        install: async (_path: string, version: string) => void this.installed.push(version),
      },
    }
  }
}
