/*
 * Draws coloured pictures on a canvas in the page, turns them into JPEG file payloads, and hands
 * them to the file chooser that the composer opens.
 */
import type { Page } from '@playwright/test'

/** Photos as a phone's picker hands them over. */
export async function drawPhotos(page: Page, count: number) {
  const pictures = await page.evaluate(
    (wanted) =>
      Array.from({ length: wanted }, (_, at) => {
        const canvas = Object.assign(document.createElement('canvas'), { width: 800, height: 600 })
        const context = canvas.getContext('2d') as CanvasRenderingContext2D
        // The hue moves four degrees a picture, 200, 204, 208, and repeats after 90 pictures.
        context.fillStyle = `hsl(${200 + at * 4} 60% 60%)`
        context.fillRect(0, 0, 800, 600)
        return canvas.toDataURL('image/jpeg').split(',')[1] as string
      }),
    count,
  )
  return pictures.map((base64, at) => ({
    name: `photo-${at + 1}.jpg`,
    mimeType: 'image/jpeg',
    buffer: Buffer.from(base64, 'base64'),
  }))
}

export async function pickPhotos(page: Page, count: number): Promise<void> {
  // Listening starts before the taps, because a chooser that opened earlier would be missed.
  const chooser = page.waitForEvent('filechooser')
  await page.getByTestId('composer.add').click()
  await page.getByTestId('composer.add.photos').click()
  await (await chooser).setFiles(await drawPhotos(page, count))
}
