import { asRecord, parseJson } from 'tamber-shared/read-record'
import type { Desktop } from '../../desktop.ts'
import { join } from '../../paths.ts'
import { utf8Text } from '../../utf8-text.ts'

/** What a plugin's settings page has saved, in a file that the computer's user can open. */
export function keptSettings({ files }: Pick<Desktop, 'files'>, instanceKey: string) {
  const path = join(files.root, '.zephyn', 'plugin-settings', `${instanceKey}.json`)
  const { disk } = files
  const read = () => ({ ...asRecord(disk.stat(path) ? parseJson(utf8Text(disk.readNow(path))) : null) })
  return {
    read,
    set(name: string, value: unknown): void {
      disk.writeNow(path, `${JSON.stringify({ ...read(), [name]: value }, null, 2)}\n`)
    },
  }
}

const nameOf = (instanceKey: string) => `secrets of plugin ${instanceKey}`
/** Which secrets a plugin has been given. The plugin itself keeps them. */
export const secretsOf = ({ store }: Pick<Desktop, 'store'>, instanceKey: string): string[] => [
  ...store.value<string[]>(nameOf(instanceKey), []),
  ...Object.keys(store.value<object>(`kept by plugin ${instanceKey}`, {})),
]
export const noteSecret = (
  { store }: Pick<Desktop, 'store'>,
  instanceKey: string,
  name: string,
  isThere: boolean,
): void => {
  const others = store.value<string[]>(nameOf(instanceKey), []).filter((other) => other !== name)
  store.setValue(nameOf(instanceKey), isThere ? [...others, name] : others)
}
