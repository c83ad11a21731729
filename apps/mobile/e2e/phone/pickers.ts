import { randomUUID } from 'node:crypto'
import * as fs from 'node:fs'
import { basename, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { PhoneContext } from './context'

/** A file that lies on the phone outside the app. */
export interface PhoneFile {
  name: string
  mimeType: string
  buffer: Buffer
  /** Of a picture. */
  width?: number
  height?: number
}

type Choose = (files: readonly PhoneFile[]) => void

/** The system's own screens for photos and files. They copy what the user chooses to where the app can read it. */
export class Pickers {
  /** Set while one of them is open. */
  choose: Choose | null = null
  readonly modules: Record<string, object>
  private readonly folder: string

  /** `cover` is told when such a screen lies over the app. */
  constructor({ SharedObject, folder }: PhoneContext, cover: (isCovered: boolean) => void) {
    this.folder = join(folder, 'cache', 'picked')
    const open = async () => {
      cover(true)
      const files = await new Promise<readonly PhoneFile[]>((resolve) => {
        this.choose = resolve
      })
      this.choose = null
      cover(false)
      return files.map((file) => this.copy(file))
    }
    const launch = async () => {
      const assets = (await open()).map((file) => ({
        ...file,
        type: 'image',
        fileName: file.name,
        fileSize: file.size,
      }))
      return { canceled: assets.length === 0, assets }
    }
    const granted = async () => ({ granted: true, status: 'granted', canAskAgain: true, expires: 'never' })
    this.modules = {
      ExponentImagePicker: {
        launchImageLibraryAsync: launch,
        launchCameraAsync: launch,
        requestCameraPermissionsAsync: granted,
      },
      ExpoDocumentPicker: {
        getDocumentAsync: async () => {
          const assets = await open()
          return { canceled: assets.length === 0, assets }
        },
      },
      ExpoImageManipulator: { manipulate: (uri: string) => new PictureChange(uri) },
    }

    /** Changes nothing: this phone can't draw. */
    class PictureChange extends SharedObject {
      private readonly uri: string
      constructor(uri: string) {
        super()
        this.uri = uri
      }
      resize() {
        return this
      }
      async renderAsync() {
        return this
      }
      async saveAsync() {
        const copy = join(folder, 'cache', `${randomUUID()}-${basename(this.uri)}`)
        fs.copyFileSync(fileURLToPath(this.uri), copy)
        return { uri: pathToFileURL(copy).href, width: 0, height: 0 }
      }
    }
  }

  private copy({ name, mimeType, buffer, width = 0, height = 0 }: PhoneFile) {
    const path = join(this.folder, randomUUID(), name)
    fs.mkdirSync(join(path, '..'), { recursive: true })
    fs.writeFileSync(path, buffer)
    return { uri: pathToFileURL(path).href, name, mimeType, size: buffer.length, width, height }
  }
}
