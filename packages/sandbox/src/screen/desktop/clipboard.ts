import { parseClipboardContent } from 'tamber-shared/remote-desktop/clipboard-content'

/** What was copied last on this desktop, with a number that moves with every copy. */
export class DesktopClipboard {
  content = ''
  private copies = 1

  get version(): string {
    return String(this.copies)
  }
  get text(): string {
    if (!this.content) return ''
    const { text, url } = parseClipboardContent(this.content)
    return text ?? url ?? ''
  }
  set text(text: string) {
    this.write(JSON.stringify({ text }))
  }
  write(content: string): void {
    this.content = content
    this.copies += 1
  }
}
