import { expect, type Page } from '@playwright/test'
import { shownMessages } from './conversation'

/** At which side of what is around it the first line with this text begins. */
const sideOf = (page: Page, text: string) =>
  shownMessages(page).evaluate((area, wanted) => {
    const walker = document.createTreeWalker(area, NodeFilter.SHOW_TEXT)
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      const start = node.textContent?.indexOf(wanted) ?? -1
      if (start < 0) continue
      const line = document.createRange()
      line.setStart(node, start)
      line.setEnd(node, start + wanted.length)
      let box = node.parentElement as HTMLElement
      while (getComputedStyle(box).display.startsWith('inline')) box = box.parentElement as HTMLElement
      const [inner, outer] = [line.getBoundingClientRect(), box.getBoundingClientRect()]
      const gaps = [inner.left - outer.left, outer.right - inner.right]
      if (Math.abs((gaps[0] ?? 0) - (gaps[1] ?? 0)) < 4) return 'middle'
      return (gaps[0] ?? 0) < (gaps[1] ?? 0) ? 'left' : 'right'
    }
    return 'nowhere'
  }, text)

/** Every paragraph stands at the side from which it is read, whatever holds it. */
export async function expectReadingDirections(page: Page): Promise<void> {
  await expect(shownMessages(page).getByText('Container-aligned caption.')).toBeVisible()
  const sides = async (...texts: string[]) => Promise.all(texts.map((text) => sideOf(page, text)))
  // A list, a quote and code.
  expect(await sides('مورد اول', 'Second item', 'ملاحظة', 'A note about', 'console')).toEqual([
    ...['right', 'left', 'right', 'left', 'left'],
  ])
  // Alignment that a rich answer asks for, of its own or from the group around it.
  expect(await sides('English paragraph', 'Container-aligned English', 'Container-aligned Markdown')).toEqual([
    ...['middle', 'right', 'right'],
  ])
  // The first words of lines in one text: those of the bubble, once it is there, come before all others.
  await shownMessages(page).hover()
  await page.mouse.wheel(0, -5_000)
  await expect(shownMessages(page).getByText('Call API 123 first')).toHaveCount(3)
  expect(await sides('برای شروع', 'Call API 123 first', 'استخدم', 'פתחו')).toEqual(['right', 'left', 'right', 'right'])
}
