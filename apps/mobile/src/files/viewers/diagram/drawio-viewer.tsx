/*
 * Draws a diagram in an embedded page whose four files come from memory. The page fetches the
 * source, hands it to the library and posts "ready" or "error"; an error replaces the page with a
 * notice that offers a retry.
 */
import { useCallback, useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { type PageFile, PageOfFiles } from '@/ui/page-of-files/page-of-files'
import { DRAWIO_SCRIPT } from '../libraries/drawio.generated'
import { ViewerUnavailable } from '../viewer-state'

/** Diagrams are drawn for light paper: on a dark ground their lines would be gone. */
const PAPER = '#ffffff'

/**
 * The order of the scripts matters: the flags must stand before the library reads them, and
 * show.js needs both the library and the element above it.
 */
const MARKUP = `<!doctype html><html><head><meta charset="utf-8">
<style>html,body{margin:0;min-height:100%;background:${PAPER}}#diagram{min-height:100vh}</style></head><body><div id="diagram" class="mxgraph"></div>
<script>window.mxLoadResources = false; window.mxLoadStylesheets = false</script>
<script src="drawio.js"></script><script src="show.js"></script></body></html>`

/**
 * An svg inside the element is the proof that something was drawn. A failed fetch or an exception
 * ends in "error" as well.
 */
const SHOW = `
fetch('diagram.xml').then(function (answer) { return answer.text() }).then(function (xml) {
  var element = document.getElementById('diagram')
  element.setAttribute('data-mxgraph', JSON.stringify({
    xml: xml, nav: true, resize: true, toolbar: 'zoom layers pages', 'check-visible-state': false
  }))
  GraphViewer.createViewerForElement(element)
  hostPage.post(element.querySelector('svg') ? 'ready' : 'error')
}).catch(function () { hostPage.post('error') })`

/** A draw.io diagram, to be moved and enlarged. */
export function DrawioViewer({ source, name }: { source: string; name: string }) {
  const { t } = useTranslation()
  const [hasFailed, setFailed] = useState(false)
  const readFile = useCallback(
    async (path: string): Promise<PageFile | null> => {
      // The source travels as a file of its own, so its quotes and tags can't break the markup.
      const texts: Record<string, string> = {
        'index.html': MARKUP,
        'drawio.js': DRAWIO_SCRIPT,
        'show.js': SHOW,
        'diagram.xml': source,
      }
      // Compared with undefined, so that an empty source is still served as a file.
      return texts[path] === undefined ? null : { text: texts[path] }
    },
    [source],
  )
  if (hasFailed) {
    // Clearing the flag mounts a new page, which starts from the beginning.
    return <ViewerUnavailable name={name} reason={t('files.preview.readFailed')} onRetry={() => setFailed(false)} />
  }
  return (
    <View style={{ flex: 1, backgroundColor: PAPER }} testID="filePreview.drawio">
      <PageOfFiles
        entry="index.html"
        readFile={readFile}
        onMessage={(text) => setFailed(text === 'error')}
        onError={() => setFailed(true)}
        style={{ flex: 1 }}
        title={name}
      />
    </View>
  )
}
