/*
 * Shows the composer's text field, which is a web page, and joins it to the app. The editor, the
 * page recovery and the pasted images are made once per mount and outlive the page, which may be
 * replaced. Calls leave the editor through `post` as JSON; what the page says goes to
 * `editor.take`, and what comes out of `onMessage` reaches the props, the recovery or the images.
 * Raising `generation` changes the key of the view, and so puts a new page there.
 */
import { type Ref, useEffect, useImperativeHandle, useMemo, useRef, useState } from 'react'
import { View } from 'react-native'
import { useStore } from '@/lib/use-store'
import { clipboard } from '@/platform/device/clipboard'
import { loadPageFontFace, textFont } from '@/platform/screen/fonts'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import type { EmbeddedPageHandle } from '@/platform/views/embedded-page-types'
import { useTheme } from '@/theme/theme-provider'
import { useCountedWebView } from '../../render-metrics'
import type { ComposerDocument } from '../document/composer-document'
import type { LoadReference } from '../document/document-editing'
import type { TextScrollEdge } from '../resize/body-drag-rules'
import { type ComposerEditorHandle, createComposerEditor } from './composer-editor'
import { buildComposerRichInputHtml } from './composer-page'
import { COMPOSER_TEXT_FONT_SIZE, COMPOSER_TEXT_LINE_HEIGHT } from './composer-text-metrics'
import type { EditorConfig, PageDrag } from './editor-messages'
import { createPageRecovery } from './page-recovery'
import { createPastedImages } from './pasted-images'

export interface ComposerRichInputProps {
  /** What stands there when the field appears; later texts come in by the handle. */
  getDocument: () => ComposerDocument
  onChangeDocument: (document: ComposerDocument) => void
  placeholder: string
  disabled?: boolean
  /** Ctrl or ⌘ with Enter. */
  onSubmit?: () => void
  onFocusChange?: (isFocused: boolean) => void
  /** The height that the whole text would take. */
  onContentHeight: (height: number) => void
  onScrollEdge?: (edge: TextScrollEdge) => void
  /** Where the app can't feel a finger on the page itself. */
  onDrag?: (drag: PageDrag) => void
  onPasteImages?: (uris: string[]) => void
  onPasteImagesLoading?: (count: number) => void
  onPasteImagesLoadFailed?: () => void
  /** What a message says whose link is pasted. */
  loadReference?: LoadReference
  testID?: string
  ref?: Ref<ComposerEditorHandle>
}

/** The field that people write in, where mentions, links, quotes and long pastes stand as single pieces. */
export function ComposerRichInput(props: ComposerRichInputProps) {
  const { getDocument, placeholder, disabled = false, testID, ref } = props
  const { mode } = useTheme()
  const config = useEditorConfig(placeholder, disabled)
  const page = useRef<EmbeddedPageHandle>(null)
  const latest = useRef(props)
  // The callbacks below are made once and would otherwise keep the props of the first render. They
  // read this ref at the moment of the call, so a parent may pass new functions each time.
  latest.current = props

  // Made together because they need each other: the editor's callbacks name `recovery`, which is
  // declared after it. That works as long as none of them is called before this function has
  // returned.
  const [{ editor, recovery, images }] = useState(() => {
    const images = createPastedImages({
      onLoading: (count) => latest.current.onPasteImagesLoading?.(count),
      onImages: (uris) => latest.current.onPasteImages?.(uris),
      onFailed: () => latest.current.onPasteImagesLoadFailed?.(),
    })
    const editor = createComposerEditor({
      document: getDocument(),
      config,
      post(call) {
        // Keys go to the view that has the focus, so the view around the page gets it before the
        // page is asked to focus its text.
        if (call.call === 'focus' || (call.call === 'apply' && call.focus)) page.current?.focus()
        page.current?.post(JSON.stringify(call))
      },
      onChangeDocument: (changed) => latest.current.onChangeDocument(changed),
      onReady: () => recovery.onReady(),
      readClipboard: clipboard.getText,
      // Without the prop, the answer is null, the same as for a reference that isn't found.
      loadReference: async (href) => latest.current.loadReference?.(href) ?? null,
      onMessage(message) {
        switch (message.type) {
          case 'pong':
            recovery.onPong(message.id)
            return
          case 'height':
            latest.current.onContentHeight(message.height)
            return
          case 'scroll-edge':
            latest.current.onScrollEdge?.({ atTop: message.atTop, atBottom: message.atBottom })
            return
          case 'drag':
            latest.current.onDrag?.(message)
            return
          case 'focus':
          case 'blur':
            if (message.type === 'focus') page.current?.focus()
            latest.current.onFocusChange?.(message.type === 'focus')
            return
          case 'submit':
            latest.current.onSubmit?.()
            return
          case 'paste-images-start':
          case 'paste-image':
          case 'paste-image-failed':
            images.take(message)
        }
      },
    })
    // The recovery knows neither page nor editor; it gets only these three functions. Its pings go
    // straight to the page, and the pong comes back through `onMessage` above.
    const recovery = createPageRecovery({
      ping: (id) => page.current?.post(JSON.stringify({ call: 'ping', id })),
      invalidate: editor.invalidate,
      isReady: editor.isReady,
    })
    return { editor, recovery, images }
  })
  useImperativeHandle(ref, () => editor, [editor])
  // Out of sight, the field hears of no other text.
  useEffect(() => editor.follow(latest.current.getDocument()), [editor])
  // The cleanup ends a running probe too, so its timer can't ask for a new page after the field
  // has gone.
  useEffect(() => recovery.watch(), [recovery])
  useEffect(() => images.open(), [images])
  // Runs after the first render as well, with the config that the page was built from; after that,
  // only when `useEditorConfig` returns a new object.
  useEffect(() => editor.configure(config), [editor, config])

  useCountedWebView('composer')
  const generation = useStore(recovery.generation)
  // The page learns of later changes by message; another text here would load it anew.
  const [firstConfig] = useState(config)
  // A rebuilt page starts from this first config too, so whatever has changed since then has to
  // reach it by message.
  const html = useMemo(() => buildComposerRichInputHtml(firstConfig), [firstConfig])
  return (
    <View style={styles.fill} testID={testID}>
      <EmbeddedPage
        key={generation}
        ref={page}
        source={{ html }}
        isolated
        title={placeholder}
        colorScheme={mode}
        onMessage={editor.take}
        onError={recovery.onTerminated}
        style={styles.fill}
      />
    </View>
  )
}

const styles = { fill: { flex: 1 } } as const

/**
 * The object stays the same until the placeholder, the disabled state, the font face or the
 * colours change, and the effect that sends it relies on that. The first config never has a font
 * face: loading starts only after the first render, and the face follows in a later config.
 */
function useEditorConfig(placeholder: string, disabled: boolean): EditorConfig {
  const { colors } = useTheme()
  const [fontFace, setFontFace] = useState<string | null>(null)
  useEffect(() => {
    void loadPageFontFace().then(setFontFace)
  }, [])
  // The names under `colors` become CSS variables in the page, `chipText` for instance
  // `--chipText`. Whoever renames one must rename it in the page's styles too.
  return useMemo(
    () => ({
      ...{ placeholder, disabled, fontFace },
      label: placeholder,
      colors: {
        text: colors.textPrimary,
        placeholder: colors.textPlaceholder,
        accent: colors.groupMentionText,
        chip: colors.surfaceChip,
        chipText: colors.textPrimary,
        caret: colors.inputCaret,
      },
      fontSize: COMPOSER_TEXT_FONT_SIZE,
      lineHeight: COMPOSER_TEXT_LINE_HEIGHT,
      fontFamily: `${textFont}, sans-serif`,
    }),
    [placeholder, disabled, fontFace, colors],
  )
}
