/*
 * Runs `ClipboardSync` against two clipboards held in memory, and checks the retry rules for
 * failures. Each fake side pairs its content with a version that rises by one with every change,
 * and refuses a write that names another version. The tests change a side with `copy`, call `tick`
 * and look at what arrived. The sync scenarios begin with a tick that only takes the baseline,
 * since the first one carries nothing.
 */
import { expect, test } from 'vitest'
import { CodedError } from '@/lib/coded-error'
import { clipboardSyncErrorCode, clipboardSyncFailure } from './clipboard-failures'
import { ClipboardSync } from './clipboard-sync'

const text = (words: string) => JSON.stringify({ text: words })

/** Two clipboards, of which the computer's refuses what builds on an older version. */
function twoClipboards({ inline = true } = {}) {
  const phone = { content: text('phone'), version: 1 }
  const computer = { content: text('computer'), version: 1 }
  const requests: string[] = []
  let incoming = ''
  const read = ({ content }: { content: string }) => {
    if (!content) throw new CodedError('CLIPBOARD_EMPTY')
    return content
  }
  const write = (content: string, version: string) => {
    if (version !== String(computer.version)) throw new CodedError('CLIPBOARD_CHANGED')
    Object.assign(computer, { content, version: computer.version + 1 })
    // Digits only, which is the one form of version that the sync accepts from the computer.
    return { version: String(computer.version) }
  }
  let basedOn = ''
  const sync = new ClipboardSync({
    ...{ lease: 'lease', inline, current: () => true },
    localVersion: async () => `phone ${phone.version}`,
    readLocal: async () => read(phone),
    async writeLocal(content, version) {
      if (version !== `phone ${phone.version}`) throw new CodedError('CLIPBOARD_CHANGED')
      Object.assign(phone, { content, version: phone.version + 1 })
      return `phone ${phone.version}`
    },
    async request(request) {
      // Only content requests are recorded; the rest is answered as a question for the version.
      if (request.op !== 'clipboardContent') return { version: String(computer.version) }
      requests.push(request.action)
      if (request.action === 'copy') {
        const { length } = read(computer)
        return inline ? { length, data: computer.content } : { length, id: 'id' }
      }
      if (request.action === 'read') return { data: computer.content.slice(request.offset, request.offset + 65_536) }
      if (request.action === 'paste') return write(request.data, String(request.version))
      // Remembers the version that the transfer started from, so `commit` is refused if the
      // computer's clipboard moved while the pieces arrived.
      if (request.action === 'begin') [incoming, basedOn] = ['', String(request.version)]
      if (request.action === 'write') incoming += request.data
      return request.action === 'commit' ? write(incoming, basedOn) : { id: 'id' }
    },
  })
  const copy = (side: { content: string; version: number }, content: string) =>
    Object.assign(side, { content, version: side.version + 1 })
  return { phone, computer, sync, copy, requests }
}

test('what is copied on one side can be pasted on the other; the first look carries nothing', async () => {
  const { phone, computer, sync, copy } = twoClipboards()
  await sync.tick()
  expect([phone.content, computer.content]).toEqual([text('phone'), text('computer')])
  copy(phone, text('new on the phone'))
  await sync.tick()
  expect(computer.content).toBe(text('new on the phone'))
  copy(computer, text('new on the computer'))
  await sync.tick()
  expect(phone.content).toBe(text('new on the computer'))
})

test('different texts copied on both at once stay where they are, and the next one is carried again', async () => {
  const { phone, computer, sync, copy } = twoClipboards()
  await sync.tick()
  copy(phone, text('mine'))
  copy(computer, text('yours'))
  await expect(sync.tick()).rejects.toThrow('CLIPBOARD_CONFLICT')
  expect([phone.content, computer.content]).toEqual([text('mine'), text('yours')])
  // The conflict has settled both versions, so now only the computer's side counts as new.
  copy(computer, text('later'))
  await sync.tick()
  expect(phone.content).toBe(text('later'))
})

test('an emptied clipboard takes nothing away, an odd content is skipped, a long one goes in pieces', async () => {
  const { phone, computer, sync, copy, requests } = twoClipboards({ inline: false })
  await sync.tick()
  copy(computer, '')
  // Both sides are new here, yet an empty one makes no conflict: the phone's text goes over.
  copy(phone, text('kept'))
  await sync.tick()
  expect(computer.content).toBe(text('kept'))
  copy(phone, '{"sound":"x"}')
  await sync.tick()
  expect(computer.content).toBe(text('kept'))
  // With the JSON around it this makes 70,011 characters, which take two writes.
  const long = text('x'.repeat(70_000))
  copy(phone, long)
  requests.length = 0
  await sync.tick()
  expect(computer.content === long).toBe(true)
  expect(requests.filter((action) => action === 'write')).toHaveLength(2)
})

test('a refusal waits for the user, everything else tries again, ever later', () => {
  // 1,500 doubles with each failure before: five would give 48,000, which the cap holds at 30,000,
  // and nine count as five.
  const delays = [0, 1, 5, 9].map((failures) => clipboardSyncFailure(new Error('INVOKE_TIMEOUT'), failures).delay)
  expect(delays).toEqual([1_500, 3_000, 30_000, 30_000])
  expect(clipboardSyncFailure(new CodedError('CLIPBOARD_PERMISSION'), 0).delay).toBeNull()
  // A changed clipboard waits one plain tick, whatever failed before.
  expect(clipboardSyncFailure(new CodedError('CLIPBOARD_CHANGED'), 4).delay).toBe(1_500)
  // The clipboard's code wins over the desktop's in the message.
  expect(clipboardSyncErrorCode(new CodedError('CLIPBOARD_EMPTY', 'DESKTOP_X'))).toBe('CLIPBOARD_EMPTY')
})
