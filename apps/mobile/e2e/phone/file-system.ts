/*
 * Lays the app's file modules over real folders of this machine. Files and directories hold a URI
 * and turn it into a path at each use, so they keep no state of the disk; a handle holds an open
 * descriptor and its own position. Uploads and downloads go through the function handed in, and
 * each task has an abort signal of its own. Bytes read for the app are copied into arrays of its
 * world.
 */
import * as fs from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { PhoneContext } from './context'

type Upload = (
  url: string,
  init: { method: string; headers?: Record<string, string>; body?: Uint8Array<ArrayBuffer>; signal: AbortSignal },
) => Promise<Response>

/** The phone's folders, in a temporary one of this machine. */
export function createFileSystemModules({ SharedObject, AppError, toAppBytes, folder }: PhoneContext, upload: Upload) {
  // Takes plain paths as well as URIs. Only a URI is decoded, so `a%20b` in one means the name 'a
  // b'.
  const pathOf = (uri: string) => (uri.startsWith('file:') ? fileURLToPath(uri) : uri)
  const folderUri = (name: string) => {
    fs.mkdirSync(join(folder, name), { recursive: true })
    // Ends in a slash so that a file name can be appended directly.
    return `${pathToFileURL(join(folder, name)).href}/`
  }

  class FileSystemFileHandle extends SharedObject {
    /**
     * Passed to each read and write in place of the descriptor's own position, so setting it is
     * enough to seek.
     */
    offset = 0
    private readonly file: number
    constructor(path: string, mode: string) {
      super()
      this.file = fs.openSync(path, mode)
    }
    get size() {
      return fs.fstatSync(this.file).size
    }
    readBytes(length: number) {
      const bytes = Buffer.alloc(length)
      // Near the end fewer bytes come than were asked for: 100 wanted with 40 left gives 40, and
      // the next call gives none. Only the part that was read is handed on.
      const read = fs.readSync(this.file, bytes, 0, length, this.offset)
      this.offset += read
      return toAppBytes(bytes.subarray(0, read))
    }
    writeBytes(bytes: Uint8Array) {
      this.offset += fs.writeSync(this.file, bytes, 0, bytes.length, this.offset)
    }
    close() {
      fs.closeSync(this.file)
    }
  }

  abstract class Entry extends SharedObject {
    uri: string
    constructor(uri: string) {
      super()
      this.uri = uri
    }
    get path() {
      return pathOf(this.uri)
    }
    get info() {
      // A missing entry gives undefined instead of an error, which the getters of the subclasses
      // turn into false, 0 or null.
      return fs.statSync(this.path, { throwIfNoEntry: false })
    }
    validatePath() {}
  }

  class FileSystemFile extends Entry {
    get exists() {
      return this.info?.isFile() ?? false
    }
    get size() {
      return this.info?.size ?? 0
    }
    get modificationTime() {
      return this.info?.mtimeMs ?? null
    }
    textSync() {
      return fs.readFileSync(this.path, 'utf8')
    }
    async text() {
      return this.textSync()
    }
    bytesSync() {
      return toAppBytes(fs.readFileSync(this.path))
    }
    async bytes() {
      return this.bytesSync()
    }
    write(content: string | Uint8Array, options?: { append?: boolean }) {
      fs.writeFileSync(this.path, content, { flag: options?.append ? 'a' : 'w' })
    }
    create(options?: { overwrite?: boolean }) {
      // 'wx' fails if the file exists, so without `overwrite` its content is kept and the call
      // throws; 'w' empties it.
      fs.writeFileSync(this.path, '', { flag: options?.overwrite ? 'w' : 'wx' })
    }
    open(mode: string) {
      // Modes other than 'r' open for reading and writing. 'r+' needs an existing file and doesn't
      // empty it.
      return new FileSystemFileHandle(this.path, mode === 'r' ? 'r' : 'r+')
    }
    copy(to: Entry) {
      fs.copyFileSync(this.path, to.path)
    }
    delete() {
      fs.rmSync(this.path)
    }
  }

  class FileSystemDirectory extends Entry {
    get exists() {
      return this.info?.isDirectory() ?? false
    }
    create() {
      fs.mkdirSync(this.path, { recursive: true })
    }
    delete() {
      // Takes the content along; a directory that doesn't exist makes it throw.
      fs.rmSync(this.path, { recursive: true })
    }
    listAsRecords() {
      // URIs of directories end in a slash, like those of the two base folders.
      return fs.readdirSync(this.path, { withFileTypes: true }).map((entry) => ({
        isDirectory: entry.isDirectory(),
        uri: pathToFileURL(join(this.path, entry.name)).href + (entry.isDirectory() ? '/' : ''),
      }))
    }
  }

  class FileSystemUploadTask extends SharedObject {
    private readonly stopping = new AbortController()
    async start(url: string, file: Entry, options: { httpMethod: string; headers?: Record<string, string> }) {
      const { httpMethod: method, headers } = options
      const body = new Uint8Array(fs.readFileSync(file.path))
      const answer = await upload(url, { method, headers, body, signal: this.stopping.signal })
      // An error status is no failure here: the caller gets it with the headers and the body.
      return { status: answer.status, headers: Object.fromEntries(answer.headers), body: await answer.text() }
    }
    cancel() {
      this.stopping.abort()
    }
  }

  class FileSystemDownloadTask extends SharedObject {
    private readonly stopping = new AbortController()
    private isPaused = false
    /**
     * Bytes of the file that are on disk, including those from before a pause.
     */
    private written = 0
    start = (url: string, to: Entry) => this.transfer(url, to, 0)
    /**
     * `from` is the `resumeData` that `pause` gave out, a number as text.
     */
    resume = (url: string, to: Entry, from: string) => this.transfer(url, to, Number(from))
    private async transfer(url: string, to: Entry, from: number) {
      // With 500 bytes on disk it asks for `bytes=500-`; from 0 it asks for the whole file.
      const headers: Record<string, string> = from > 0 ? { range: `bytes=${from}-` } : {}
      const answer = await upload(url, { method: 'GET', headers, signal: this.stopping.signal })
      if (!answer.ok) throw new AppError(`HTTP ${answer.status}`)
      // Only status 206 means that the server continues from there. With 200 it sends everything
      // again, so the count returns to 0 and the file is emptied below.
      this.written = answer.status === 206 ? from : 0
      // The length of a 206 answer covers only the rest: 500 on disk and 1500 to come make 2000.
      const totalBytes = this.written + Number(answer.headers.get('content-length') ?? 0)
      if (this.written === 0) fs.writeFileSync(to.path, '')
      try {
        for await (const part of answer.body ?? []) {
          // Written before it is counted, so that `written` doesn't run ahead of the file and a
          // resume leaves no gap.
          fs.appendFileSync(to.path, part)
          this.written += part.length
          this.emit('progress', { bytesWritten: this.written, totalBytes })
        }
      } catch (error) {
        // A pause breaks the stream too. Null tells the caller that the download stopped on
        // purpose and isn't complete; after `cancel` the same break is thrown as an error.
        if (this.isPaused) return null
        throw new AppError(String(error))
      }
      return to.uri
    }
    pause() {
      this.isPaused = true
      this.stopping.abort()
      // The position that `resume` continues from, such as '500'.
      return { resumeData: String(this.written) }
    }
    cancel() {
      this.stopping.abort()
    }
  }

  const folders = { documentDirectory: folderUri('documents'), cacheDirectory: folderUri('cache') }
  return {
    FileSystem: {
      ...folders,
      availableDiskSpace: 1e10,
      totalDiskSpace: 1e11,
      FileSystemDirectory,
      FileSystemFile,
      FileSystemFileHandle,
      FileSystemDownloadTask,
      FileSystemUploadTask,
    },
    ExponentFileSystem: {
      ...folders,
      // Replaces a file that already stands at the target.
      moveAsync: async ({ from, to }: { from: string; to: string }) => fs.renameSync(pathOf(from), pathOf(to)),
    },
  }
}
