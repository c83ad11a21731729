import { createServer } from 'node:net'
import { join } from 'node:path'
import { Complaint, root } from './toolchain.mjs'

export const PREFERRED_PORT = 4780

/** Arguments for `node`. */
export const sandboxProgram = ['--disable-warning=ExperimentalWarning', join(root, 'packages/sandbox/src/main.ts')]

function canListen(host, port) {
  return new Promise((resolve) => {
    const probe = createServer()
    probe.once('error', (error) => resolve(error.code !== 'EADDRINUSE' && error.code !== 'EACCES'))
    probe.listen(port, host, () => probe.close(() => resolve(true)))
  })
}

const isFree = async (port) => (await canListen('127.0.0.1', port)) && (await canListen('::1', port))

/** The port, or the next one that nobody uses. */
export async function freePort(preferred) {
  for (let port = preferred; port < preferred + 100; port++) if (await isFree(port)) return port
  throw new Complaint(`No port from ${preferred} to ${preferred + 99} is free.`)
}

export async function requireFreePort(port) {
  if (!(await isFree(port))) throw new Complaint(`Port ${port} is in use; name another one with --port.`)
}

/** The same for a sandbox that keeps its state. That belongs to the port, so that several never share a file. */
export function sandboxCommand(port, ...options) {
  const home = join(root, '.sandbox', `${port}`)
  return [
    ...sandboxProgram,
    '--port',
    `${port}`,
    '--state',
    join(home, 'state.db'),
    '--work',
    join(home, 'work'),
    ...options,
  ]
}
