import { SHARE_INTAKE_PATH } from 'tamber-shared/links'
import { files } from '../files/files.web'
import { openRecordStore } from '../storage/indexed-db.web'
import type { IncomingShareModule } from './incoming-shares-types'

/** What the service worker has taken from another app: the form as it came, each under the time of its arrival. */
interface ReceivedForm {
  id: string
  texts: { type: 'text' | 'url'; value: string }[]
  files: File[]
}
const received = openRecordStore('zephyn.incoming-shares')
/** The arrival behind each snapshot that this page has read. */
const arrivals = new Map<string, string>()
const removed = new Set<string>()

/**
 * Only the installed app is among the places that the system offers for sharing. The worker sees no page but the one
 * that shares are sent to, so that nothing else has to pass through it.
 */
export function findIncomingShares(): IncomingShareModule {
  navigator.serviceWorker?.register('/service-worker.js', { scope: SHARE_INTAKE_PATH }).catch(() => undefined)
  return browserShares
}

const browserShares: IncomingShareModule = {
  readSnapshot: () => [...arrivals].find(([, arrival]) => !removed.has(arrival))?.[0],
  async readSnapshotAsync() {
    const arrival = (await received.keys()).sort().find((key) => !removed.has(key))
    const form = arrival && (await received.get<ReceivedForm>(arrival))
    if (!arrival || !form) return ''
    const copies = await Promise.all(form.files.map(keepCopy(form.id)))
    const snapshot = JSON.stringify({ version: 1, id: form.id, payloads: [...form.texts, ...copies] })
    arrivals.set(snapshot, arrival)
    return snapshot
  },
  clearSnapshot(snapshot) {
    const arrival = arrivals.get(snapshot)
    if (!arrival || removed.has(arrival)) return false
    removed.add(arrival)
    received.delete([arrival]).catch(() => undefined)
    return true
  },
}

/** A folder for each file: deleting one must not take the others along. The same file gets the same folder again. */
const keepCopy = (id: string) => async (file: File, at: number) => {
  const folder = `zephyn-share-${id.slice(0, -2)}${at.toString(16).padStart(2, '0')}`
  // Any page can fill in the form, with any name.
  const name = file.name.split(/[/\\]/).at(-1) || 'file'
  const value = `${files.cacheDirectory}${folder}/${encodeURIComponent(name)}`
  if (!(await files.info(value))) await files.writeBytes(value, new Uint8Array(await file.arrayBuffer()))
  return { value, type: file.type.startsWith('image/') ? 'image' : 'file', mimeType: file.type }
}
