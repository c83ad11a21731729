/*
 * Puts together the machine that the sandbox uses for real work. Disk, commands, peers, thumbnails
 * and codes come from neighbouring modules; packing, the first commit and the load figures are
 * done here. The system's description is taken once at load, the figures anew with each call.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { statfs } from 'node:fs/promises'
import { arch, cpus, freemem, loadavg, release, totalmem } from 'node:os'
import { gzipSync } from 'node:zlib'
import type { Machine } from '../machine.ts'
import { drawCode } from './code-picture.ts'
import { nodeDisk } from './node-disk.ts'
import { createRtcPeer } from './rtc-peer.ts'
import { runCommand } from './run-command.ts'
import { photoArchive } from './samples/photo-archive.ts'
import { thumbnailOf } from './thumbnails.ts'

/**
 * Passed with each git call, so a commit works where git knows no user, and no settings file is
 * written.
 */
const IDENTITY = ['-c', 'user.name=Ada Lovelace', '-c', 'user.email=ada@example.com']

/** The machine that this process runs on. */
export const nodeMachine: Machine = {
  disk: nodeDisk,
  system: { platform: process.platform, arch: arch(), osVersion: release() },
  packing: {
    gzip: (bytes) => gzipSync(bytes),
    digest: (bytes) => createHash('sha256').update(bytes).digest('hex'),
  },
  run: runCommand,
  // Each step waits for the one before, and the first that fails skips the rest: in an empty
  // folder the commit fails, but the repository stays.
  beginRepository(folder, message) {
    const git = (...args: string[]) => execFileSync('git', [...IDENTITY, ...args], { cwd: folder, stdio: 'ignore' })
    try {
      git('init', '--initial-branch=main')
      git('add', '--all')
      git('commit', '--message', message)
    } catch {
      // Without git the project is just a folder.
    }
  },
  sampleFiles: photoArchive,
  async figures(folder) {
    const { bsize, bavail, blocks } = await statfs(folder)
    const loadAverage1m = loadavg()[0] ?? null
    const logicalCores = cpus().length
    // A load of 3 on 8 cores gives 38 percent; a load of 12 would give 150 and is held at 100.
    const busyPercent = loadAverage1m === null ? null : Math.min(100, Math.round((100 * loadAverage1m) / logicalCores))
    return {
      cpu: { logicalCores, busyPercent, loadAverage1m },
      memory: { totalBytes: totalmem(), availableBytes: freemem() },
      disk: { freeBytes: bavail * bsize, totalBytes: blocks * bsize },
    }
  },
  createPeer: createRtcPeer,
  thumbnail: thumbnailOf,
  drawCode,
}
