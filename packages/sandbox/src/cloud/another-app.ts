import { SHARE_INTAKE_PATH } from 'tamber-shared/links'
import { html } from '../server/reply.ts'
import type { Routes } from '../server/router.ts'
import { PAGE_STYLE } from './page-style.ts'

/** Plays another app of the device: what is picked here goes to the web app as the system's share sheet would send it. */
export const anotherAppRoutes = (): Routes => ({
  'GET /another-app': () =>
    html(
      `<!doctype html><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>Another app</title>
<style>${PAGE_STYLE}</style>
<h1>Another app</h1>
<p>Shares into the phone client. Open that once in this browser before.</p>
<form method="post" action="${SHARE_INTAKE_PATH}" enctype="multipart/form-data" id="sheet" hidden>
  <input name="text"><input name="url"><input name="files" type="file" multiple>
</form>
<button data-share="text">A text<small>How often does moss want water?</small></button>
<button data-share="link">A link<small>https://example.com/moss</small></button>
<button data-share="photos">Three photos and a caption</button>
<button data-share="document">A document<small>watering.md</small></button>
<script>
  const photo = (name, color) => new Promise((resolve) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 640, height: 480 })
    const context = canvas.getContext('2d')
    context.fillStyle = color
    context.fillRect(0, 0, 640, 480)
    canvas.toBlob((blob) => resolve(new File([blob], name, { type: 'image/png' })))
  })
  const shares = {
    text: () => ({ text: 'How often does moss want water?' }),
    link: () => ({ url: 'https://example.com/moss' }),
    photos: async () => ({
      text: 'Which of them is thirsty?',
      files: await Promise.all([photo('fern.png', '#2e7d32'), photo('moss.png', '#9e9d24'), photo('ivy.png', '#00695c')]),
    }),
    document: () => ({ files: [new File(['# Watering\\n\\nMoss: daily.\\n'], 'watering.md', { type: 'text/markdown' })] }),
  }
  for (const button of document.querySelectorAll('button')) button.onclick = async () => {
    const { text = '', url = '', files = [] } = await shares[button.dataset.share]()
    const sheet = document.getElementById('sheet')
    const chosen = new DataTransfer()
    for (const file of files) chosen.items.add(file)
    sheet.elements.text.value = text
    sheet.elements.url.value = url
    sheet.elements.files.files = chosen.files
    sheet.submit()
  }
</script>`,
      200,
      "default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'",
    ),
})
