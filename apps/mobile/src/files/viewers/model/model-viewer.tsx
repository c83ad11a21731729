/*
 * Shows a 3D model in an embedded page that is put together from texts and decoders held in the
 * app. The page's script sets the decoder locations first and gives the model its address last,
 * since that starts the loading. The page then posts "ready" or "error", which moves the state
 * here; until "ready" a loading notice covers the page. The reset button goes the other way: its
 * message makes the script put the camera back.
 */
import { RotateCcw } from 'lucide-react-native'
import { useCallback, useRef, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { type PageFile, PageOfFiles, type PageOfFilesHandle } from '@/ui/page-of-files/page-of-files'
import {
  MODEL_VIEWER_DRACO_BINARY,
  MODEL_VIEWER_DRACO_SCRIPT,
  MODEL_VIEWER_MESHOPT_SCRIPT,
  MODEL_VIEWER_SCRIPT,
} from '../libraries/model_viewer.generated'
import { useRetryOnceBack } from '../use-retry-once-back'
import type { ViewerProps } from '../viewer-props'
import { ViewerLoading, ViewerUnavailable } from '../viewer-state'

/** Addresses of the page are no addresses for the decoders' workers: both come through the page. */
const SCRIPT = `
var model = document.querySelector('model-viewer')
var Viewer = customElements.get('model-viewer')
Viewer.dracoDecoderLocation = 'decoders/'
model.addEventListener('load', function () { hostPage.post('ready') })
model.addEventListener('error', function () { hostPage.post('error') })
hostPage.onmessage = function () {
  model.cameraOrbit = '0deg 75deg auto'
  model.cameraTarget = 'auto auto auto'
  model.fieldOfView = 'auto'
}
fetch('decoders/meshopt.js').then(function (answer) { return answer.blob() }).then(function (blob) {
  Viewer.meshoptDecoderLocation = URL.createObjectURL(blob)
  model.src = model.dataset.model
})`

/**
 * The address waits in data-model instead of src, so that nothing loads before the script has the
 * decoders in place. The name is encoded because it stands in an address: "a #1.glb" becomes
 * "a%20%231.glb", where a bare # would cut it off. The empty slot replaces the element's own
 * progress bar.
 */
const markup = (name: string, ground: string) => `<!doctype html><html><head><meta charset="utf-8">
<style>html,body{margin:0;height:100%;background:${ground}}model-viewer{width:100%;height:100%}</style></head><body>
<model-viewer data-model="../${encodeURIComponent(name)}" camera-controls autoplay interaction-prompt="none" shadow-intensity="0.8"><i slot="progress-bar"></i></model-viewer>
<script src="model-viewer.js"></script><script src="show.js"></script></body></html>`

/**
 * The page lies in a folder of its own, which keeps its files apart from the model's. From there
 * "../chair.glb" leads to "chair.glb", the path that readFile compares with the file's name.
 */
const ENTRY = 'viewer/index.html'
/** The page holds all of it in memory. */
const MAX_BYTES = 52_428_800

/** A thing in three dimensions, to be turned around. */
export function ModelViewer({ file, isActive }: ViewerProps) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const page = useRef<PageOfFilesHandle>(null)
  const [state, setState] = useState<'loading' | 'ready' | 'error'>('loading')
  const ground = colors.surface
  // Depends on the file and the ground colour, since both are written into the markup.
  const readFile = useCallback(
    async (path: string, signal: AbortSignal): Promise<PageFile | null> => {
      const own: Record<string, PageFile> = {
        [ENTRY]: { text: markup(file.name, ground) },
        'viewer/model-viewer.js': { text: MODEL_VIEWER_SCRIPT },
        'viewer/show.js': { text: SCRIPT },
        'viewer/decoders/meshopt.js': { text: MODEL_VIEWER_MESHOPT_SCRIPT },
        'viewer/decoders/draco_wasm_wrapper.js': { text: MODEL_VIEWER_DRACO_SCRIPT },
        'viewer/decoders/draco_decoder.wasm': { base64: MODEL_VIEWER_DRACO_BINARY },
      }
      // The viewer's own files are answered from memory, before the computer is asked for
      // anything.
      if (own[path]) return own[path]
      // A model may keep its surfaces in files beside it.
      const opened = await (path === file.name ? file : file.beside?.(path))?.open({ signal, maxBytes: MAX_BYTES })
      // A source without beside, or one that finds nothing, ends as null. Release is handed on, so
      // the page decides when an opened file can go. The limit of bytes applies to each opened
      // file, not to their sum.
      return opened ? { uri: opened.url, size: opened.size, release: opened.release } : null
    },
    [file, ground],
  )
  // Going back to "loading" is enough for a new start: in the error state the page isn't drawn, so
  // it is mounted afresh.
  const retry = useCallback(() => setState('loading'), [])
  useRetryOnceBack(state === 'error', retry)
  if (state === 'error') {
    return <ViewerUnavailable name={file.name} reason={t('files.preview.readFailed')} onRetry={retry} />
  }
  return (
    <View style={{ flex: 1 }} testID="filePreview.model">
      {isActive ? (
        <PageOfFiles
          ref={page}
          allowsWorkers
          entry={ENTRY}
          readFile={readFile}
          onMessage={(text) => setState(text === 'ready' ? 'ready' : 'error')}
          onError={() => setState('error')}
          style={{ flex: 1 }}
          title={file.name}
        />
      ) : null}
      {state === 'ready' ? (
        <View style={{ alignItems: 'center', minHeight: 56 }}>
          <HomeHeaderGlassButton
            accessibilityLabel={t('message.attachmentPreview.reset')}
            onPress={() => page.current?.post('reset')}
            testID="filePreview.modelReset"
          >
            <RotateCcw size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
          </HomeHeaderGlassButton>
        </View>
      ) : (
        <View pointerEvents="none" style={[StyleSheet.absoluteFill, { backgroundColor: ground }]}>
          <ViewerLoading label={t('files.preview.fetching')} />
        </View>
      )}
    </View>
  )
}
