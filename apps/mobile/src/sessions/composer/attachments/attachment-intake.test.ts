/*
 * Runs the intake against a small composer with replaced pickers, upload, discard and clock, while
 * files are written and looked up through the files module, which shows whether refused ones are
 * gone. startIntake ties the two together: uploaded records flow back into composer.attachments
 * and messages into composer.error. The cases cover the limit on places, a paste during an open
 * picker, a scope that changes during an upload, and the order of shared files.
 */
import { MOBILE_MAX_ATTACHMENTS } from 'tamber-shared/attachments'
import { beforeAll, expect, test, vi } from 'vitest'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { ManualClock } from '@/lib/manual-clock'
import { files } from '@/platform/files/files'
import type { PickedFile, PickResult } from '@/platform/files/pickers-types'
import type { MobileAttachment } from '../../outbox/attachments/attachment-record'
import { createAttachmentIntake } from './attachment-intake'
import { COMPOSER_PASTED_IMAGE_FILE_PREFIX } from './image-attachments'

beforeAll(() => setMobileAuthOwner('ada'))

async function writeFile(name: string): Promise<PickedFile> {
  // The content is the name itself, which is why the name's length can serve as the size.
  const uri = files.cacheDirectory + name
  await files.writeText(uri, name)
  return { uri, name, size: name.length, mimeType: null }
}

/** A composer that holds so many attachments already. */
function startIntake(held = 0) {
  const clock = new ManualClock()
  const composer = { scope: 'task', attachments: [] as MobileAttachment[], error: null as string | null }
  const uploads: { name: string; deviceId?: string; sharedTaskId?: string }[] = []
  const discarded: string[] = []
  const pickDocuments = vi.fn(async (): Promise<PickResult> => ({ outcome: 'cancelled' }))
  const takePhoto = vi.fn(async (): Promise<PickResult> => ({ outcome: 'denied' }))
  // Open at first, so uploads go straight through; closeGate puts in a promise that holds them
  // until gate.open is called.
  const gate = { open: () => {}, opened: Promise.resolve() }
  const intake = createAttachmentIntake(
    () => ({
      attachmentScopeKey: composer.scope,
      deviceId: 'desk',
      getAccessToken: async () => 'token',
      getAttachmentCount: () => held + composer.attachments.length,
      onError: (text) => {
        composer.error = text
      },
      onUploaded: (record) => {
        // Goes through the intake because the share order is looked up in its uploaded sources.
        composer.attachments = intake.insertUploadedAttachment(composer.attachments, record)
      },
    }),
    new Map(),
    {
      clock,
      pickDocuments,
      takePhoto,
      discard: ({ path }) => void discarded.push(path),
      async upload({ name, size }, _path, { deviceId, sharedTaskId }) {
        uploads.push({ name, deviceId, sharedTaskId })
        await gate.opened
        return { id: name, name, path: name, size, category: 'file', mimeType: 'text/plain' } as MobileAttachment
      },
    },
  )
  const closeGate = () => {
    gate.opened = new Promise((resolve) => {
      gate.open = resolve
    })
  }
  return { intake, clock, composer, uploads, discarded, pickDocuments, takePhoto, gate, closeGate }
}

test('no more comes in than fits, and what is being pasted counts', async () => {
  const { intake, composer, uploads, takePhoto, clock } = startIntake(MOBILE_MAX_ATTACHMENTS - 3)
  await intake.addImages('camera')
  expect(composer.error).toBe("Allow the camera in the phone's settings to take a photo")
  // Three places are free and two are now held for the paste, so a.txt takes the last one and
  // b.txt is abandoned, file included.
  intake.beginPastePlaceholders(2)
  await intake.addFiles([await writeFile('a.txt'), await writeFile('b.txt')])
  await vi.waitFor(() => expect(composer.attachments).toHaveLength(1))
  expect(uploads).toEqual([{ name: 'a.txt', deviceId: 'desk', sharedTaskId: undefined }])
  expect(await files.info(`${files.cacheDirectory}b.txt`)).toBe(null)

  // One attachment and two placeholders fill the three places, so the pick ends before the camera
  // is asked a second time.
  await intake.addImages('camera')
  expect(composer.error).toBe(`At most ${MOBILE_MAX_ATTACHMENTS} attachments per message`)
  expect(takePhoto).toHaveBeenCalledOnce()
  await clock.advance(60_000)
  expect(intake.pastePlaceholderCount.get()).toBe(0)
  expect(composer.error).toMatch('Paste them again')
})

test('pasted pictures that do not fit are deleted, and so are those pasted while a picker is open', async () => {
  const { intake, composer, uploads, pickDocuments } = startIntake(MOBILE_MAX_ATTACHMENTS - 1)
  const pasted = async (name: string) => (await writeFile(`${COMPOSER_PASTED_IMAGE_FILE_PREFIX}${name}.png`)).uri
  const [first, second, third] = [await pasted('1'), await pasted('2'), await pasted('3')]
  let close = (_result: PickResult) => {}
  // The picker stays open until close is called, so the first pasted picture is refused and its
  // file deleted.
  pickDocuments.mockReturnValueOnce(new Promise((resolve) => (close = resolve)))
  const picking = intake.addDocument()
  intake.addPastedImages([first])
  await vi.waitFor(async () => expect(await files.info(first)).toBe(null))
  close({ outcome: 'cancelled' })
  await picking
  // One place is left: the second picture is uploaded and the third deleted.
  intake.addPastedImages([second, third])
  await vi.waitFor(() => expect(composer.attachments).toHaveLength(1))
  expect(uploads.map(({ name }) => name)).toEqual(['pasted-image-1.png'])
  await vi.waitFor(async () => expect(await files.info(third)).toBe(null))
})

test('an upload that ends in another task is not put into its message', async () => {
  const { intake, composer, uploads, discarded, gate, closeGate } = startIntake()
  closeGate()
  await intake.addFiles([await writeFile('late.txt')])
  await vi.waitFor(() => expect(uploads).toHaveLength(1))
  // The upload began under the old key, so receiveUpload refuses the finished record and it is
  // discarded instead of inserted.
  composer.scope = 'other'
  gate.open()
  await vi.waitFor(() => expect(discarded).toEqual(['late.txt']))
  expect(composer.attachments).toEqual([])
})

test('shared files stand in their order, whichever comes first', async () => {
  const { intake, composer } = startIntake()
  const share = async (name: string, index: number) => {
    const { uri, size } = await writeFile(name)
    const candidate = { kind: 'file', uri, name, size: size ?? 0, incomingShareOrder: { batchId: 's', index } } as const
    // Goes straight to the queue without a pick, as the candidate carries its share order already.
    intake.enqueueUploads([candidate], { token: 'token' })
    await vi.waitFor(() => expect(composer.attachments.some(({ id }) => id === name)).toBe(true))
  }
  await share('third.txt', 2)
  await intake.addFiles([await writeFile('own.txt')])
  await vi.waitFor(() => expect(composer.attachments).toHaveLength(2))
  await share('first.txt', 0)
  await share('second.txt', 1)
  // Indexes 0 and 1 are put before index 2 although they came later, and own.txt, which has no
  // share order, stays behind all three.
  expect(composer.attachments.map(({ id }) => id)).toEqual(['first.txt', 'second.txt', 'third.txt', 'own.txt'])
})
