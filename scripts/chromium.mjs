/*
 * Finds a Chromium or Chrome and returns the path to run it by. findChromium takes CHROMIUM_PATH
 * first, then searches PATH through onPath, and installs the package only as root where apt-get
 * exists. The results of apt-get are not read: a second search of PATH decides, and a Complaint is
 * thrown if that finds nothing either.
 */
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { Complaint } from './toolchain.mjs'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']

function onPath() {
  for (const folder of (process.env.PATH ?? '').split(delimiter)) {
    // The order of folders outranks that of names: google-chrome in the first folder wins over
    // chromium in the second.
    for (const name of NAMES) if (existsSync(join(folder, name))) return join(folder, name)
  }
  return null
}

/** The browser for the scenarios: named by CHROMIUM_PATH, found, or Debian's package where we may install it. */
export function findChromium() {
  const named = process.env.CHROMIUM_PATH
  if (named && !existsSync(named)) throw new Complaint(`CHROMIUM_PATH names ${named}, which is not there.`)
  const found = named ?? onPath()
  if (found) return found
  if (process.getuid?.() === 0 && existsSync('/usr/bin/apt-get')) {
    console.log('Installing Chromium …')
    const options = { stdio: 'ignore', env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } }
    spawnSync('apt-get', ['update'], options)
    spawnSync('apt-get', ['install', '-y', '--no-install-recommends', 'chromium'], options)
    const installed = onPath()
    if (installed) return installed
  }
  throw new Complaint('The browser scenarios need Chromium: install it, or name it in CHROMIUM_PATH.')
}
