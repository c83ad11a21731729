import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { buildAndroidScript } from '../../../../../scripts/web-app.mjs'

/** The app as it is built for Android, as a script that can be read. */
export async function readProgram(): Promise<string> {
  const folder = join(await buildAndroidScript(), '_expo/static/js/android')
  return readFileSync(join(folder, readdirSync(folder)[0] as string), 'utf8')
}
